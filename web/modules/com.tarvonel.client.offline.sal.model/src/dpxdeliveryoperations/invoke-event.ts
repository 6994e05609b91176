import { escapeMarkup, KLOR, packageField, packageName } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translatePageWords } from "#toolkit/core/texts";
import { closedPrices } from "../targetrecord/closed-prices.ts";
import { readByDeviceClock } from "../targetrecord/device-clock.ts";
import { fitToFields } from "../targetrecord/fit-to-fields.ts";
import { identifyLines } from "../targetrecord/identify-lines.ts";
import { listAllFields } from "../targetrecord/list-all-fields.ts";
import { nameNewReferences } from "../targetrecord/name-references.ts";
import { identifyRecordTypes } from "../targetrecord/record-type-ids.ts";
import type { SaveRequest } from "../targetrecord/save-request.ts";
import { shareChanges } from "../targetrecord/share-changes.ts";
import { DPXTargetRecord } from "../targetrecord/target-record.ts";
import { getConsole } from "../utils/colleagues.ts";
import { nameOfRecord } from "../utils/data/reading/read-record.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { readOrRetry } from "./query.ts";

const CLOSED = "Only the office can change some of these fields.";

/** Runs the code snippet that is configured for an event on a page. Other configured actions don't run on the device. */
export class InvokeEvent extends Operation<"DPXDELIVERY.INVOKE_EVENT"> {
  protected override async perform(ask: Ask<"DPXDELIVERY.INVOKE_EVENT">): Promise<undefined> {
    const { event, data, metadata } = ask;
    const additionalInfo = ask.additionalInfo ?? {};
    additionalInfo.eventType = event.eventType;
    const id = packageField(event.eventRawData, "Code_Snippet__c") ?? "";
    const complain = (reason: unknown) =>
      tellOfFailure(id, `${event.eventType} of ${metadata.processTitle}: ${reason}`);
    const snippet = event.callType === "JAVASCRIPT" ? await readSnippet(id) : "";
    const targetId = data.getTargetRecordId();
    if (targetId) data.setTargetRecordId(currentIdOf(targetId));
    if (id && snippet === undefined) await complain("This snippet is not on the device");
    if (!snippet) return;
    const request = new DPXTargetRecord(data, metadata, additionalInfo).getRequest();
    await listAllFields(request);
    await identifyRecordTypes(request);
    const writeBack = await readByDeviceClock(request);
    const answer = await run(snippet, request).catch(complain);
    if (!answer) return;
    identifyLines(request, answer);
    const closed = await closedPrices(request, answer).catch(complain);
    if (!closed) return;
    if (closed.length > 0) {
      tell(`${translatePageWords(CLOSED)} (${escapeMarkup(closed.join(", "))})`);
      return;
    }
    await fitToFields(request, answer);
    shareChanges(request, answer);
    writeBack(answer);
    await nameNewReferences(request, answer);
    data.copyFromTargetRecord(answer);
  }

  /** After a failure, the page stays as it is. */
  protected override recover(): undefined {}
}

/** Returns a snippet together with the snippets that it refers to, as one text. */
async function readSnippet(id: string): Promise<string | undefined> {
  const named = (name: string) => sqlName(packageName(name));
  const read = (query: Sql) => readOrRetry<{ text: string | null }>({ query });
  const found = await Promise.all([
    read(sql`SELECT ${named("Data__c")} AS text FROM ${named("Code_Snippet__c")} WHERE Id = ${id}`),
    read(sql`SELECT snippet.${named("Data__c")} AS text FROM ${named("Code_Snippet_Manifest__c")} AS manifest
      JOIN ${named("Code_Snippet__c")} AS snippet ON snippet.Id = manifest.${named("Referenced_Code_Snippet__c")}
      WHERE manifest.${named("Code_Snippet__c")} = ${id} ORDER BY manifest.rowid`),
  ]);
  const parts = found.flat();
  if (parts.length === 0) return undefined;
  return parts
    .map((row) => row.text ?? "")
    .join("")
    .replaceAll("&#10;", "\n");
}

/**
 * The snippet works on a copy, so that it changes nothing if it fails. `context` is a parameter, since a parameter
 * keeps its value when the snippet declares a variable of the same name.
 */
function run(snippet: string, request: SaveRequest): Promise<SaveRequest> {
  const guarded = `try {
      (function (context, $RETURN) {${snippet}
      }).call(this, context, function (answer) { $RETURN({ answer: answer }) });
    } catch (error) {
      $EXPR.Logger.error("JS Snippet Error: " + error);
      $RETURN({ error: error });
    }`;
  return new Promise((resolve, reject) => {
    const copy = KLOR.toJSON(request);
    $EXPR.KLOREvalExpression(guarded, copy, (outcome) => {
      // a snippet that can't be read, or never returns, gives the copy back
      if (outcome === copy) return reject("It can't be read, or does not call $RETURN");
      const { answer, error } = outcome as { answer?: unknown; error?: unknown };
      const page = KLOR.toObject<SaveRequest | "">(answer) || request;
      if (error) reject(error);
      else if (!page.headerRecord?.records) reject("It returns something else than its context");
      else resolve(page);
    });
  });
}

/** Without a word, a tap would have no effect, or a save would lack what the office adds to it. */
async function tellOfFailure(snippetId: string, details: string): Promise<void> {
  tell(officeMistake("step", escapeMarkup((await nameOfRecord(snippetId)) || snippetId), details));
}

function tell(text: string): void {
  getConsole()?.getApplicationMessageUIHandler().showMessage({ type: "ERROR", text });
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("InvokeEvent", InvokeEvent);
