/*
 * Runs leadToMissing in a browser on documents that the real engine has drawn. Each test passes a
 * template through findMissing, which catches the notice with a mock toast and then reads the
 * focus, so one comparison covers both what is said and where the user is led.
 */
import { expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import type { DocumentOptions } from "../engine.ts";
import { openDocument } from "../testing/document.ts";
import { leadToMissing } from "./missing-signatures.ts";

/** Opens a document, and returns what is said about its missing signatures, and which place has the focus then. */
async function findMissing(template: string, options?: DocumentOptions): Promise<unknown[]> {
  const { engine } = await openDocument({ template, ...options });
  const toast = vi.fn();
  KLOR.Msg = { ...KLOR.Msg, toast };
  leadToMissing(engine.__signaturesPending.places, (place) => place.textContent);
  const [[notice]] = toast.mock.calls as [[{ text: string }]];
  return [notice.text, document.activeElement!.getAttribute("signature-name")];
}

it("names the missing signatures as the document does, and leads to the first that can be given", async () => {
  const owner = (title: string) => `{{$F.SIGNATURE('Owner','${title}','true')}}`;
  const template = `<style>.copy { display: none }</style><p class="copy">${owner("Copy")}</p><p>{{$F.SIGNATURE('Helper')}}</p>
    <details><summary>Terms</summary><p>${owner("R&amp;D manager")}</p></details><p>${owner("Again")}</p>
    <p>Customer: {{$F.SIGNATURE('Customer',' ','true')}}</p><p>{{$F.SIGNATURE('Chief','','true')}}</p>`;
  // Four places are left out: the hidden copy, the helper's optional one, the second place of the
  // same owner, and the customer's, whose title is blank once trimmed. The ampersand is escaped
  // again because the title is read as plain text. The focus shows that the closed details were
  // opened.
  expect(await findMissing(template)).toEqual(["Still missing: R&amp;D manager, Chief", "Ownertest_root"]);
});

it("leads to a place without a title, also if an office has drawn it itself", async () => {
  // Skips the third to fifth arguments; the sixth names the function that a tap calls.
  const handler = (name: string, rootId: string, ...[, , , onTap]: unknown[]) => {
    const area = `<i signature-name="${name}" onclick="KLOR.${onTap}(event);">&nbsp;</i>`;
    return `klor-signature-start<div id="${name}${rootId}">${area}</div>klor-signature-end`;
  };
  const found = await findMissing("<p>{{$F.SIGNATURE('Customer','','true')}}</p>", {
    createSignatureButtons: { handler },
  });
  expect(found).toEqual(["A signature is still missing.", "Customer"]);
});
