/*
 * Builds the handlers through which a page reaches its local database and the org. They turn the
 * page's unchecked parameters into texts and pass them to the workspace or to the requests.
 * Whether an answer of the org counts as success is decided by its status alone.
 */
import { type CommandResult, type Commands, type LaptopContext, text } from "#container/laptop/commands";
import type { OrgReply } from "#container/org-reply";
import type { Statement } from "#container/page/bridge-types";

const DEFAULT_DELAY = 2000;

/** The database and the org. */
export function dataCommands({ page, workspace, requests, network }: LaptopContext): Commands {
  return {
    "SQL/default": ({ SQL, SQLArray, RollBack, WritesBefore }) => {
      // An empty or missing SQLArray falls back to the single SQL.
      const list = Array.isArray(SQLArray) && SQLArray.length > 0 ? SQLArray : [SQL];
      const statements = list.map((statement): Statement => ({ text: text(statement) }));
      // RollBack counts only as the boolean true; the text "true" leaves it off.
      const outcome = workspace.database.run(statements, RollBack === true, WritesBefore as number | undefined);
      return { Status: true, Result: outcome.records, names: outcome.names };
    },

    "HTTP/default": async ({ Uri, RequestBody, RequestMethod, HttpRequestHeaders }) => {
      // Without headers, an empty list is parsed. If a header is named twice, the last one wins.
      const headers: { Header: string; Value: string }[] = JSON.parse(text(HttpRequestHeaders) || "[]");
      const reply = await requests.send({
        uri: text(Uri),
        method: text(RequestMethod).toUpperCase() || "GET",
        headers: Object.fromEntries(headers.map(({ Header, Value }) => [Header, text(Value)])),
        body: text(RequestBody),
      });
      return envelope(reply);
    },

    "HTTP/DOWNLOAD": async ({ SourceObject, RecordId, FileName, IsTroubleshootDocumentDownload }) => {
      const isForTroubleshooting = text(IsTroubleshootDocumentDownload) === "true";
      const folder = isForTroubleshooting ? "{TroubleshootDocumentDirectory}" : "{DownloadDirectory}";
      const record = `${text(SourceObject)}/${text(RecordId)}`;
      const reply = await requests.download(record, workspace.files, `${folder}/${text(FileName)}`);
      return isGood(reply) ? "File downloaded successfully" : { Status: false, Result: reply.body };
    },

    "HTTP/UPLOAD": async ({ ParentId, FilePath, FileName }) => {
      const content = await workspace.files.read(text(FilePath));
      const attachment = { ParentId: text(ParentId), Name: text(FileName), Body: content.toString("base64") };
      return envelope(await requests.upload(attachment, page));
    },

    "CHECKCONNECTIVITY/default": async ({ delay }) => {
      // A delay that is missing, 0 or no number becomes 2000 ms; "500" waits half a second.
      await new Promise((resolve) => setTimeout(resolve, Number(delay) || DEFAULT_DELAY));
      return String(network.connection() !== "none");
    },
  };
}

/** Wraps an answer of the org. If the request failed, callers expect the whole answer as one text. */
function envelope(reply: OrgReply): CommandResult {
  // A 200 gives the bare body as the result, with headers and status beside it. A 404 gives one
  // JSON text that holds all three.
  const { headers: ResponseHeaders, body: ResponseBody, status: StatusCode } = reply;
  return isGood(reply)
    ? { Status: true, Result: ResponseBody, exchange: { ResponseHeaders, StatusCode } }
    : { Status: false, Result: JSON.stringify({ ResponseHeaders, ResponseBody, StatusCode }) };
}

/**
 * A redirect that comes through as 302 counts as a failure too.
 */
function isGood({ status }: OrgReply): boolean {
  return status >= 200 && status < 300;
}
