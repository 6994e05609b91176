/*
 * Checks in a browser that the document handed over for storing shows the signature that was given
 * and drops the place nobody signed, while the page on the screen keeps it.
 */
import { expect, it } from "vitest";
import { device, openDocument, PICTURE } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/testing/document";
import { OPDocView } from "./op-doc-view.ts";

it("shows in the finished document who has signed, and not who hasn't", async () => {
  // Taken from the prototype without an instance, which works only as long as neither method uses
  // this.
  const { createSignatureButtons, addReplaceCapturedSignature } = OPDocView.prototype;
  const { engine, root } = await openDocument({
    template: `<p>{{$F.SIGNATURE('Customer','Harbour Clinic','true')}}</p><p>{{$F.SIGNATURE('Technician','Erik Lund &lt;img src=${PICTURE}>')}}</p>`,
    createSignatureButtons: { handler: createSignatureButtons },
    addReplaceCapturedSignature: { handler: addReplaceCapturedSignature },
  });
  device.signature = { path: "files/first.png", width: "300px", height: "90px" };
  root.querySelector<HTMLElement>("[signature-name=Customertest_root]")!.click();
  await expect.poll(() => engine.__signaturesPending.isPending()).toBe(false);
  engine.handleFinalizeButtonClick();
  const finished = new DOMParser().parseFromString(device.finished[0]!.htmlContent, "text/html");
  // The technician's title carries the markup of a picture too, so a count of one leaves only the
  // customer's signature.
  expect(finished.images.length).toBe(1);
  expect(finished.body.textContent).toBe("Harbour Clinic");
  expect(root.textContent).toContain("Erik Lund"); // can still sign if the document can't be stored
});
