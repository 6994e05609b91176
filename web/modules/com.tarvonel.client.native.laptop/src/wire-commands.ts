import type { Command, CommandParameters } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** A command in the form that the container expects. */
export interface WireCommand {
  type: string;
  method: string;
  parameters: object;
}

/** The container's type and method for a command, and a function that translates the page's parameters. */
type Form = [type: string, method?: string, translate?: Translation];
type Translation = (asked: CommandParameters, command: Command) => object;

export function wireCommandOf(command: Command): WireCommand {
  const asked = command.parameters ?? {};
  const isFile = command.type === "FILE";
  const form = isFile
    ? FILE_FORMS[String(asked["operation"]).toUpperCase()]
    : FORMS[command.type as keyof typeof FORMS];
  if (!form) throw new Error("Type not supported.");
  const [type, method = command.method || command.operation || "default", translate] = form;
  return { type, method, parameters: translate?.(asked, command) ?? {} };
}

const FORMS: Record<Exclude<Command["type"], "FILE">, Form> = {
  SQL: [
    "SQL",
    undefined,
    ({ query, queryArray, doRollBack, writesBefore }) => ({
      SQL: query,
      SQLArray: queryArray,
      RollBack: doRollBack,
      WritesBefore: writesBefore,
    }),
  ],
  HTTP: [
    "HTTP",
    undefined,
    ({ url, isNonSalesforceUrl, data, method, headers }) => ({
      Uri: url,
      isNonSalesforceUrl: isNonSalesforceUrl || false,
      RequestBody: typeof data === "object" && data ? JSON.stringify(data) : data,
      RequestMethod: method,
      HttpRequestHeaders: JSON.stringify(Object.entries(headers ?? {}).map(([Header, Value]) => ({ Header, Value }))),
    }),
  ],
  DOWNLOAD: [
    "HTTP",
    "DOWNLOAD",
    ({ sourceObject, recordId, file, isTroubleshootDocumentDownload = false }) => ({
      SourceObject: sourceObject,
      RecordId: recordId,
      FileName: file,
      IsTroubleshootDocumentDownload: isTroubleshootDocumentDownload,
    }),
  ],
  UPLOAD: ["HTTP", "UPLOAD", ({ parentId, file, name }) => ({ ParentId: parentId, FilePath: file, FileName: name })],
  CONNECTIVITY: ["CHECKCONNECTIVITY", undefined, only("delay")],

  LOGININFO: ["MISC", "LOGININFO"],
  LOCALEFORMAT: ["MISC", "LOCALEFORMAT"],
  DEVICEINFO: ["MISC", "DEVICEINFO"],
  CLIENT_INFO: ["MISC", "CLIENT_INFO"],
  GETSETTINGVALUE: ["MISC", "GETSETTINGVALUE", only("settingName")],
  GENERATEAPIKEY: ["MISC", "GENERATEAPIKEY", only("link")],
  INSTALLATIONS: ["MISC", "GETDOWNLOADFOLDERPATH"],
  SIGNOUT: ["MISC", "SIGNOUT"],
  EXIT: ["MISC", "EXIT"],
  TRACE: ["LOG", "TRACE", ({ message }) => ({ Message: message })],
  LOG: ["LOG", "LOG"],

  LOCATION_TRACKING: ["LOCATION_TRACKING"],
  SCAN: ["MISC", "SCAN", (_, { callback }) => ({ paraCallback: callback })],
  BROWSER: ["MISC", "BROWSER", only("link")],
  TEL: ["MISC", "TEL", only("phone")],
  SMS: ["MISC", "SMS", only("phone", "message")],
  EMAIL: ["MISC", "EMAIL", only("address", "subject", "message", "attachmentFiles")],
  SHARE: ["MISC", "SHARE", only("files")],
  GEO: ["MISC", "GEO", only("street", "city", "state", "country", "zipcode", "latitude", "longitude")],
  DISABLEAUTOLOCK: ["SYSTEM_UTILITY", "DISABLEAUTOLOCK"],
  ENABLEAUTOLOCK: ["SYSTEM_UTILITY", "ENABLEAUTOLOCK"],

  SIGNATUREDEVICECHECK: ["MISC", "SIGNATUREDEVICECHECK"],
  SIGNATURECAPTURE: ["SIGNATURECAPTURE", "DEFAULT", only("recordId", "processId", "uniqueName")],
  GENERATEPDF: ["MISC", "GENERATEPDF", only("recordId", "processId", "sourceRecord", "htmlContent")],
  REPORT: ["GENERATEREPORT", "DEFAULT", ({ recId, processId }) => ({ RecordId: recId, TemplateName: processId })],

  CHECKEXTERNAL: ["EXTERNALAPP", "APPINFO", only("AppName")],
  SENDEXTERNAL: ["EXTERNALAPP", "SENDMESSAGE", only("AppName", "externalRequest")],
  SETEXTERNALHANDLER: ["SETMESSAGEHANDLER", "SETMESSAGEHANDLER", only("handler")],
  APPLICATIONFOCUS: ["APPLICATIONFOCUS", "APPLICATIONFOCUS"],
  DATAACCESSAPI: [
    "DATAACCESSAPI",
    undefined,
    only("objectName", "fields", "criteria", "userName", "records", "query", "handler", "recordIds"),
  ],
  ENCRYPT_OR_DECRYPT: ["ENCRYPT_OR_DECRYPT"],
  APP_RESTART: ["APP_RESTART"],
};

const filePath: Translation = ({ file }) => ({ FilePath: file });

const FILE_FORMS: Record<string, Form> = {
  READ: ["FILEIO", "READTEXTFILE", ({ file }) => ({ FileName: file })],
  WRITE: [
    "FILEIO",
    "WRITE",
    ({ data, file, isBase64Encoded, isQuillsheet }) => ({
      WriteContent: data,
      FileName: file,
      isBase64Encoded,
      isQuillsheet,
    }),
  ],
  APPEND: ["FILEIO", "WRITELINE", ({ data, file }) => ({ WriteContent: data, FileName: file })],
  COPY: [
    "FILEIO",
    "COPYFILE",
    ({ file, targetFile, targetPath }) => ({
      FilePath: file,
      TargetFileName: targetFile,
      DestinationPath: targetPath,
    }),
  ],
  DELETE: ["FILEIO", "DELETEFILE", filePath],
  EXECUTE: ["FILEIO", "OPENFILE", filePath],
  INFO: ["FILEIO", "FILEINFO", filePath],
  SELECT: [
    "FILEIO",
    "BROWSEANDCOPYFILE",
    ({ multiSelect, targetPath }) => ({ MultiSelect: multiSelect, DestinationPath: targetPath }),
  ],
  LIST: ["FILEIO", "LISTFILES", filePath],
  READOPENFILE: ["FILEIO", "READOPENFILE", filePath],
  QUEUEUSAGEDATA: ["FILEIO", "QUEUEUSAGEDATA", ({ data, file }) => ({ WriteContent: data, FilePath: file })],
  CLEARSHAREDFILE: ["FILEIO", "CLEARSHAREDFILE", filePath],
};

function only(...names: string[]): Translation {
  return (asked) => Object.fromEntries(names.map((name) => [name, asked[name]]));
}
