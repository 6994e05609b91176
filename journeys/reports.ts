import type { Org } from "#org/org";
import { signIn } from "#org/testing/visitor";

const ORDER = "a0W000000000001EAA";

/** The PDF files that hang at "WO-00001". */
export async function reportsAt(org: Org): Promise<Buffer[]> {
  const { get, token } = await signIn(org);
  const query = `SELECT Id FROM Attachment WHERE ParentId = '${ORDER}' AND Name LIKE 'WO_REPORT%'`;
  const { body } = await get<{ records: { Id: string }[] }>(
    `/services/data/v36.0/query?${new URLSearchParams({ q: query })}`,
  );
  const files = body.records.map(async ({ Id }) => {
    const address = `${org.address}/services/data/v20.0/sobjects/Attachment/${Id}/Body`;
    const file = await fetch(address, { headers: { Authorization: `OAuth ${token}` } });
    return Buffer.from(await file.arrayBuffer());
  });
  return Promise.all(files);
}
