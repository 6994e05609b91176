/*
 * Produces a signed report for one order, without anybody drawing. Signature images are stored
 * first, then their tags are put into a small HTML page, and finalizing that page ends the work.
 * The returned promise settles only with the outcome of the finalizing.
 */
import { Finalize } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { DocumentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import { Data } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";

const processId = "WO_REPORT";

/** Has the customer and the technician sign an order's report, and finishes it. Its name contains the time, to the second. */
export async function signReport(recordId: string): Promise<void> {
  const pictures: string[] = [];
  for (const uniqueName of ["Customer", "Technician"]) {
    const place = { processId, recordId, uniqueName, imgHeight: "96px", imgWidth: "320px", watermark: "" };
    // The tag needs the path and the bare file name: for a/b/c.png, klor-data becomes c.png.
    const callback = ({ path = "" }) => pictures.push(`<img src="${path}" klor-data="${path.split("/").at(-1)}">`);
    const drawn = { ...place, callback, handler() {}, success: true, data: btoa(uniqueName), isBase64Encoded: true };
    await new DocumentUtils().onCaptureHtmlSignatureComplete(drawn);
  }
  const sourceRecord = await Data.getRecord({ Id: recordId });
  const htmlContent = `<p>Report</p>${pictures.join("")}`;
  // Finalize reports through callbacks, so its close request resolves the promise and its failure
  // request rejects it, which makes a failed report fail the test.
  await new Promise<void>((handler, fail) =>
    new Finalize().performAsync({
      ...{ processId, recordId, htmlContent, sourceRecord },
      requestClose: { handler },
      requestFailed: { handler: fail },
    }),
  );
}
