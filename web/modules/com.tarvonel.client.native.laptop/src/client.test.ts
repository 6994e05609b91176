/*
 * Checks the command client against a fake container, in both directions. Requests made through
 * the facade end up as JSON pages in the fake, which puts them together again for comparison. The
 * tests then play the container's part and call `nativeCallback` with replies of their own, to see
 * how pages are joined, how results are unpacked and who is told. The client's registries and its
 * counter outlive a single test, so replies take their id from the recorded command instead of
 * assuming one.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { Sql, sql } from "#lib/utils/sql";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { Client, Module } from "#modules/com.tarvonel.client.native.laptop/src/module";
import type { Reply } from "#modules/com.tarvonel.client.native.laptop/src/wire-replies";
import { Facade, type ServiceResponse } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

interface Page {
  RequestId: string;
  Type: string;
  MethodName: string;
  ParameterString: string;
  TotalPages: number;
  CurrentPage: number;
}

/** A container that receives commands, and leaves the answers to the test. */
class Container {
  commands: (Page & { parameters: unknown })[] = [];
  receipts: string[] = [];
  #waiting: Page[] = [];

  execute(text: string): void {
    const page: Page = JSON.parse(text);
    // Receipts for replies come in through the same call. They are kept apart, so that `commands`
    // holds just what a test has asked for.
    if (page.MethodName === "LOG") return void this.receipts.push(JSON.parse(page.ParameterString).Message);
    this.#waiting.push(page);
    // Relies on the pages of one command arriving in order and without others in between, which
    // holds because the client sends them in one loop.
    if (page.CurrentPage !== page.TotalPages) return;
    const parameters = JSON.parse(this.#waiting.map(({ ParameterString }) => ParameterString).join(""));
    // The last page lends its fields to the command, so `TotalPages` tells how many pages there
    // were.
    this.commands.push({ ...page, parameters });
    this.#waiting = [];
  }
}

/**
 * Copies what identifies the command and answers with a successful single page, unless `more` says
 * otherwise.
 */
function reply({ RequestId, Type, MethodName }: Page, more: Partial<Reply>): void {
  nativeCallback({ RequestId, Type, MethodName, Status: true, CurrentPage: 1, TotalPages: 1, ...more });
}

let container: Container;

beforeEach(() => {
  container = new Container();
  // The fake has no `takesObjects`, so the client takes the path that sends text in pages.
  vi.stubGlobal("external", container);
  vi.spyOn(console, "error").mockImplementation(() => {});
});

describe("a command", () => {
  it("travels in pages of 100,000 characters, wherever the cuts fall", () => {
    // The JSON around the query has 41 characters, which leaves 99,959 for the query to fill one
    // page exactly.
    const fits = "x".repeat(100_000 - '{"SQL":"","SQLArray":[],"RollBack":false}'.length);
    // One x less and an emoji of two UTF-16 units make 100,001 characters in all, so a second page
    // has to carry the closing brace.
    const emojiOnTheEdge = `${fits.slice(1)}🔧`;
    for (const query of [fits, emojiOnTheEdge]) Facade.createSQLRequest().execute({ query: new Sql(query) });
    expect(container.commands.map(({ TotalPages, parameters }) => [TotalPages, parameters])).toEqual([
      [1, { SQL: fits, SQLArray: [], RollBack: false }],
      [2, { SQL: emojiOnTheEdge, SQLArray: [], RollBack: false }],
    ]);
  });

  // A row holds a title, the call, and the type, method and parameters expected on the wire. In
  // the first one the body and the headers travel as JSON texts inside the parameters, and the
  // content type is added to the caller's headers.
  it.each<[string, () => unknown, string, string, unknown]>([
    [
      "a post to the server",
      () => Facade.createHTTPRequest().execute({ uri: "/a", method: "POST", headers: { A: "b" }, data: { c: 1 } }),
      "HTTP",
      "default",
      {
        Uri: "/a",
        isNonSalesforceUrl: false,
        RequestBody: '{"c":1}',
        RequestMethod: "POST",
        HttpRequestHeaders: '[{"Header":"A","Value":"b"},{"Header":"Content-Type","Value":"application/json"}]',
      },
    ],
    [
      "a file to write",
      () => Facade.createFileRequest().execute({ operation: "WRITE", file: "a", data: "é", isQuillsheet: true }),
      "FILEIO",
      "WRITE",
      { WriteContent: "é", FileName: "a", isQuillsheet: true },
    ],
    [
      "a question to the explorer",
      () => Facade.createDataAccessAPIRequest().execute({ method: "CLEARLOCKS", recordIds: ["1"] }),
      "DATAACCESSAPI",
      "CLEARLOCKS",
      { recordIds: ["1"] },
    ],
    [
      "a report",
      () => Facade.createReportRequest().execute({ recId: "1", processId: "2" }),
      "GENERATEREPORT",
      "DEFAULT",
      { RecordId: "1", TemplateName: "2" },
    ],
    ["a scan", () => Facade.createScanRequest().execute(), "MISC", "SCAN", { paraCallback: {} }],
  ])("says what the container understands: %s", (_, ask, Type, MethodName, parameters) => {
    ask();
    // The lengths must match as well, so this also proves that a single command was sent.
    expect(container.commands).toMatchObject([{ Type, MethodName }]);
    expect(container.commands[0]?.parameters).toEqual(parameters);
  });
});

it("sends the log lines that were written before there was a client", () => {
  // Splitting at the line breaks, in either spelling, gives three lines, the last one empty.
  // Escaped characters stay escaped.
  const block = { innerHTML: "one &lt;b&gt;<br/>two<BR>", remove: vi.fn() };
  KLOR._debugDiv = block as unknown as HTMLElement;
  new Module().initialize();
  expect(container.commands.map(({ parameters }) => parameters)).toEqual([
    { Message: "one &lt;b&gt;" },
    { Message: "two" },
    { Message: "" },
  ]);
  // The block is removed and forgotten once its lines are sent.
  expect([block.remove.mock.calls.length, KLOR._debugDiv]).toEqual([1, undefined]);
});

describe("a reply", () => {
  it("reaches who asked for it, in as many pages and in whatever order it comes", async () => {
    const first = Facade.createSQLRequest().execute({ query: sql`SELECT 1 AS n` });
    const second = Facade.createSQLRequest().execute({ query: sql`SELECT 2 AS n` });
    const [one, two] = container.commands;
    // The emoji is cut between its two halves, and the reply to the other command arrives in
    // between. The pages must be collected by request id and joined as text before the JSON is
    // parsed.
    reply(two!, { Result: '[{"n":"\ud83d', CurrentPage: 1, TotalPages: 2 });
    reply(one!, { Result: '[{"n":1}]' });
    reply(two!, { Result: '\udd27"}]', CurrentPage: 2, TotalPages: 2 });
    expect((await first).data).toEqual([{ n: 1 }]);
    expect((await second).data).toEqual([{ n: "🔧" }]);
    // Pages are acknowledged as they arrive, not when the reply is complete, so there are three
    // receipts for two replies.
    expect(container.receipts).toEqual([
      "Response received in JS callback with response status: true for Page: 1 of Total Pages: 2",
      "Response received in JS callback with response status: true for Page: 1 of Total Pages: 1",
      "Response received in JS callback with response status: true for Page: 2 of Total Pages: 2",
    ]);
  });

  it("is a failure when a page of it is missing", async () => {
    const request = Facade.createLoginInfoRequest().execute();
    // Page 2 of 2 completes the reply, but only one page is stored. One isn't two, so the client
    // turns the reply into a failure.
    reply(container.commands[0]!, { Result: "}]", CurrentPage: 2, TotalPages: 2 });
    await expect(request).rejects.toThrow("missing");
  });

  it("is told once, and the failure of who is told stays there", () => {
    const told = vi.fn(() => {
      throw new Error("broken");
    });
    const request = Facade.createLoginInfoRequest();
    request.bind("REQUEST_COMPLETED", told);
    request.execute();
    // The client forgets the callback at the first reply, so the second finds nobody to tell. An
    // error that escaped from the handler would end this loop and fail the test.
    for (let times = 0; times < 2; times++) reply(container.commands[0]!, { Result: "[{}]" });
    expect(told).toHaveBeenCalledOnce();
  });

  // A row holds the reply's type and method, its other fields, and the response expected. Among
  // the edge cases, an empty SQL result becomes an empty list, an HTTP result that isn't JSON
  // succeeds without data, and a path is read even if its backslashes aren't escaped.
  it.each<[string, string, Partial<Reply>, ServiceResponse]>([
    [
      "HTTP",
      "default",
      { Result: '{"ResponseHeaders":[{"Header":"A","Value":"b"}],"ResponseBody":"{}","StatusCode":201}' },
      { success: true, headers: { A: "b" }, data: "{}", status: 201 },
    ],
    ["HTTP", "default", { Status: false, Result: "Timeout" }, { success: false, headers: {}, data: "Timeout" }],
    ["HTTP", "default", { Result: "no JSON" }, { success: true, headers: {} }],
    ["HTTP", "DOWNLOAD", { Result: "stored" }, { success: true, headers: {}, data: "stored" }],
    ["SQL", "default", { Result: "" }, { success: true, data: [] }],
    [
      "MISC",
      "DEVICEINFO",
      { Result: '[{"barcode-enabled":"True"}]' },
      { success: true, data: { "barcode-enabled": true } },
    ],
    ["MISC", "SCAN", { Status: false, Result: "No camera" }, { success: false, data: "No camera" }],
    [
      "FILEIO",
      "FILEINFO",
      { Result: JSON.stringify({ FilePath: 'C:\\data\\5" a.txt' }) },
      { success: true, data: { FilePath: 'C:/data/5" a.txt' } },
    ],
    [
      "FILEIO",
      "FILEINFO",
      { Result: String.raw`{"FilePath":"C:\data\a.txt"}` },
      { success: true, data: { FilePath: "C:/data/a.txt" } },
    ],
    [
      "LOCATION_TRACKING",
      "default",
      { Result: "{}", Permission: "Success" },
      { success: true, data: "{}", permission: "Success" },
    ],
  ])("is unpacked by its type: %s/%s %o", (Type, MethodName, more, response) => {
    const told = vi.fn();
    // The command is a different one from those in the rows. The reply brings its own type and
    // method, and these alone decide how it is unpacked.
    Client.execute({ type: "LOGININFO", callback: { handler: told } });
    reply({ ...container.commands[0]!, Type, MethodName }, more);
    expect(told).toHaveBeenCalledWith(response);
  });
});
