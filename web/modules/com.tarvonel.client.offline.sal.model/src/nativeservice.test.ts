/*
 * Checks how requests turn calls into commands for the device, and the device's answers into
 * events and promises. A registered client keeps each command instead of sending it, and `answer`
 * later calls that command's callback with a made-up response. Tests can thus look at the state
 * between the two, answer out of order or not at all. The list of commands is shared and starts
 * empty for each test.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { Sql, sql } from "#lib/utils/sql";
import "#lib/framework";
import { AbstractApplication, type EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  AbstractClient,
  type Command,
  Facade,
  File,
  type ServiceRequestEvent,
  type ServiceResponse,
} from "./nativeservice.ts";

/** Keeps the commands that were sent, so that tests can answer them at any time. */
class Client extends AbstractClient {
  static sent: Command[] = [];

  /**
   * Gives no answer, so a request stays open until the test calls `answer`.
   */
  static override execute(command: Command): void {
    Client.sent.push(command);
  }
}

// Requests that the facade makes reach the class registered under this name, so no test has to
// pass it in.
KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", Client);

/**
 * The default is read at the time of the call. Several answers in a row therefore each go to the
 * newest command, such as the one that the previous answer has set off.
 */
function answer(response: ServiceResponse, command = Client.sent.at(-1)!): void {
  command.callback!.handler.call(command.callback!.context, response);
}

/**
 * Returns the list at once and goes on filling it in the order of arrival. It must be called
 * before `execute` where a request may fail immediately, or that event is missed.
 */
function heardFrom(request: EventDispatcher): unknown[] {
  const heard: unknown[] = [];
  for (const type of ["REQUEST_COMPLETED", "REQUEST_ERROR", "CALLBACK_ERROR"]) {
    request.bind(type, ({ data }: ServiceRequestEvent) => void heard.push([type, data?.data]));
  }
  return heard;
}

beforeEach(() => {
  Client.sent = [];
  KLOR.getLoggingService().setTargetSettings({});
});

describe("a request", () => {
  it("tells its outcome to handlers and to who awaits it, whatever order the answers come in", async () => {
    const request = Facade.createSQLRequest();
    const heard = heardFrom(request);
    const first = request.execute({ query: sql`SELECT 1 AS n` });
    const second = request.execute({ query: sql`SELECT 2 AS n` });
    // The second command is answered first. Handlers hear the outcomes in that order, while each
    // promise settles with the answer to its own command.
    answer({ success: true, data: '[{"n":2}]' }, Client.sent[1]);
    // The text "false" counts as a failure, like the boolean.
    answer({ success: "false", data: "no such table" }, Client.sent[0]);

    expect(heard).toEqual([
      ["REQUEST_COMPLETED", [{ n: 2 }]],
      ["REQUEST_ERROR", "no such table"],
    ]);
    expect(await second).toMatchObject({ data: [{ n: 2 }], parameters: { query: "SELECT 2 AS n" } });
    await expect(first).rejects.toThrow("no such table");
  });

  it("fails at once when its command cannot be sent", async () => {
    // The error must not leave `execute`; it comes out as a rejected promise and as an event, like
    // a failure that the device reports.
    vi.spyOn(Client, "execute").mockImplementationOnce(() => {
      throw new Error("The container is gone");
    });
    const request = Facade.createLoginInfoRequest();
    const heard = heardFrom(request);
    await expect(request.execute()).rejects.toThrow("The container is gone");
    expect(heard).toEqual([["REQUEST_ERROR", "The container is gone"]]);
  });

  it("fails at once where the application is tried without a container", () => {
    KLOR.getClient().addApplicationParameter("sal-native-testing", true);
    const outcome = Facade.createLoginInfoRequest().execute();
    // Taken back before the check, so that a failed expectation can't leave the setting on for the
    // tests that follow.
    KLOR.getClient().addApplicationParameter("sal-native-testing", undefined);
    expect([outcome.state(), Client.sent]).toEqual(["rejected", []]);
  });

  it("fills in what the caller leaves out or empty", () => {
    Facade.createConnectivityRequest().execute();
    Facade.createEmailRequest().execute({ address: "ann@acme.example", subject: "" });
    // The missing delay becomes 2000, the missing message an empty text and the missing
    // attachments an empty list. The flag `async` is added to both.
    expect(Client.sent.map(({ parameters }) => parameters)).toEqual([
      { delay: 2000, async: true },
      { address: "ann@acme.example", subject: "", message: "", attachmentFiles: [], async: true },
    ]);
  });
});

describe("an SQL request", () => {
  it("puts names in as they stand and values as values", () => {
    // The quoted `'?'` is text and takes no value, so the first value goes to Name and the list to
    // IN, item by item. Marks inside a value are left alone: `{{table}}?` arrives as typed, and
    // only the quote in O'Neill is doubled. The null name puts in nothing, which leaves the space
    // at the end.
    Facade.createSQLRequest().execute({
      query: sql`SELECT '?' FROM {{table}} WHERE Name = ? AND Id IN (?) {{nothing}}`,
      queryParams: { table: "Account", nothing: null },
      queryBinds: ["O'Neill {{table}}?", ["1", "2"]],
    });
    expect(Client.sent[0]?.parameters?.["query"]).toBe(
      "SELECT '?' FROM Account WHERE Name = 'O''Neill {{table}}?' AND Id IN ('1', '2') ",
    );
  });

  it.each([
    ["rows with bare line breaks", " select a", '[{"a":"1\r\n2\\n3"}]', [{ a: "1&#10;2\n3" }]],
    ["text that is no JSON", "SELECT a", "[not\nJSON", "[not\nJSON"],
    ["the text of other statements", "PRAGMA table_info(Account)", '[{"name":"Id"}]', '[{"name":"Id"}]'],
  ])("reads %s", (_, query, data, read) => {
    const request = Facade.createSQLRequest();
    const heard = heardFrom(request);
    request.execute({ query: new Sql(query) });
    answer({ success: true, data });
    expect(heard).toEqual([["REQUEST_COMPLETED", read]]);
  });

  it("frees the screen that waits for a handler that fails", () => {
    vi.useFakeTimers();
    vi.spyOn(console, "error").mockImplementation(() => {});
    const view = { isApplicationBlocked: () => true, unblockApplication: vi.fn(), done: vi.fn() };
    AbstractApplication.currentApp = Object.assign(new AbstractApplication(), { getCurrentView: () => view });

    const request = Facade.createSQLRequest();
    request.bind("REQUEST_COMPLETED", () => {
      throw new Error("no such field");
    });
    // Only the second request is answered, so the handler fails once and the view must be freed
    // exactly once.
    for (const query of [sql`SELECT 1`, sql`SELECT 2`]) request.execute({ query });
    answer({ success: true, data: "[]" });
    // The calls are counted after all timers have run, so that work put off by a timer is
    // included.
    vi.runAllTimers();
    expect([view.unblockApplication, view.done].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
    vi.useRealTimers();
  });
});

describe("an HTTP request", () => {
  // After `{"records":[` this leaves a text that is no JSON. The request fails with just this
  // part, although the response claims success and status 200.
  const brokenOff = '[{"message":"An unexpected error occurred.","errorCode":"UNKNOWN_EXCEPTION"}]';

  // Each row has the headers, the data given, the data sent, the answer and the outcome. Without a
  // content type, objects are sent as JSON, an empty text as null, and an answer is parsed if it
  // can be. With `text/xml`, however the header's name is written, "[1]" remains a text.
  it.each([
    ["JSON both ways", {}, { a: 1 }, '{"a":1}', '{"b":2}', ["REQUEST_COMPLETED", { b: 2 }]],
    ["a word", {}, "", null, "Success", ["REQUEST_COMPLETED", "Success"]],
    ["other types untouched", { "Content-Type": "text/xml" }, "<a/>", "<a/>", "[1]", ["REQUEST_COMPLETED", "[1]"]],
    ["types in small letters", { "content-type": "text/xml" }, "<a/>", "<a/>", "[1]", ["REQUEST_COMPLETED", "[1]"]],
    ["an answer that breaks off", {}, null, null, `{"records":[${brokenOff}`, ["REQUEST_ERROR", brokenOff]],
  ])("carries %s", (_, headers, data, sent, received, outcome) => {
    const request = Facade.createHTTPRequest();
    const heard = heardFrom(request);
    request.execute({ uri: "/services/data", headers, data });
    answer({ success: true, status: 200, data: received });
    expect(Client.sent[0]?.parameters).toMatchObject({ url: "/services/data", method: "GET", data: sent });
    expect(heard).toEqual([outcome]);
  });
});

describe("a file", () => {
  const asked = () => Client.sent.map(({ parameters }) => parameters);

  it("does one thing after the other, whatever those do who are told", () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const file = new File("{DownloadDirectory}/a.txt");
    const heard: unknown[] = [];
    // This callback asks for a deletion and then throws. Neither may upset the queue: the check
    // that was already waiting goes next, and the deletion after it.
    file.read((isRead, text) => {
      heard.push(isRead, text);
      file.deleteFile();
      throw new Error("broken");
    });
    file.exists((_, isThere) => void heard.push(isThere));
    expect(asked()).toHaveLength(1);
    answer({ success: true, data: "text" });
    // The check for existence is a READ as well; the answer "File Not Found" tells it that there
    // is no file.
    expect(asked()).toMatchObject([{ operation: "READ" }, { operation: "READ" }]);
    answer({ success: false, data: "File Not Found" });
    expect(heard).toEqual([true, "text", false]);
    expect(asked()[2]).toMatchObject({ operation: "DELETE", file: "{DownloadDirectory}/a.txt" });
  });

  it("moves only what has been copied", async () => {
    const file = new File("{UploadDirectory}\\docs\\a.pdf");
    const failed = file.move("{DownloadDirectory}/1_a.pdf");
    // A move begins with a copy, whose target is split into folder and name.
    expect(asked()[0]).toMatchObject({ operation: "COPY", targetPath: "{DownloadDirectory}", targetFile: "1_a.pdf" });
    // When the copy fails, the move ends with false. The file keeps its old path, and no second
    // command goes out that could touch the original.
    answer({ success: false, data: "File Not Found" });
    expect([await failed, file.getPath(), asked().length]).toEqual([false, "{UploadDirectory}\\docs\\a.pdf", 1]);

    const moved = file.move(new File("{DownloadDirectory}/1_a.pdf"));
    // The first answer is for the copy, the second for the command that follows it. Only then does
    // the file go by its new path.
    answer({ success: true, data: "" });
    answer({ success: true, data: "" });
    expect([await moved, file.getPath(), file.getName()]).toEqual([true, "{DownloadDirectory}/1_a.pdf", "1_a.pdf"]);

    // this is another name for the same folder
    const stayed = file.move("{ReportTemplateFolder}/1_a.pdf");
    answer({ success: true, data: "" });
    // Both INFO commands are out before either is answered. They ask where the old and the new
    // path really lie, and here both get the same place.
    for (const command of Client.sent.slice(-2)) {
      expect(command.parameters).toMatchObject({ operation: "INFO" });
      answer({ success: true, data: '{"FilePath":"/files/Download/1_a.pdf"}' }, command);
    }
    // Counted before the promise is awaited, so a later command would show. Deleting the old path
    // here would remove the only file there is.
    const count = Client.sent.length;
    expect([await stayed, Client.sent.length]).toEqual([true, count]);
  });

  it("forgets what is canceled, but lets the device finish before it asks for more", () => {
    const file = new File("a.txt");
    const heard: unknown[] = [];
    const hear = (success: boolean, data: unknown) => void heard.push(success, data);
    file.read(hear);
    // The reader hears of the failure now, but the device is still busy with the read. The write
    // therefore waits until "old" arrives, and that text is passed to nobody.
    file.cancel();
    file.write("new", hear);
    expect(asked()).toHaveLength(1);
    answer({ success: true, data: "old" });
    answer({ success: true, data: "written" });
    expect(heard).toEqual([false, "Canceled by cancelRequest Call", true, "written"]);
  });

  it("refuses an operation that no device knows", () => {
    // The types don't allow this operation, so the cast is needed to reach the check at run time.
    // It throws from `execute` itself, before a command is sent.
    const rename = { operation: "RENAME", file: "a.txt" } as unknown as { operation: "READ"; file: string };
    expect(() => Facade.createFileRequest().execute(rename)).toThrow("File operation not supported: RENAME");
    expect(asked()).toEqual([]);
  });
});
