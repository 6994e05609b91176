/*
 * Signs in to the org, finds the reports by a query and downloads them side by side.
 */
import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";

const ORDER = "a0W000000000001EAA";

/** The PDF files that are attached to "WO-00001". */
export async function reportsAt(org: Org): Promise<Buffer[]> {
  const { query, token } = await signIn(org);
  const found = await query<{ Id: string }>(
    `SELECT Id FROM Attachment WHERE ParentId = '${ORDER}' AND Name LIKE 'WO_REPORT%.pdf'`,
  );
  const files = found.map(async ({ Id }) => {
    const address = `${org.address}/services/data/v60.0/sobjects/Attachment/${Id}/Body`;
    const file = await fetch(address, { headers: { Authorization: `OAuth ${token}` } });
    return Buffer.from(await file.arrayBuffer());
  });
  // The buffers come in the order of the query, whichever download ends first.
  return Promise.all(files);
}
