import { expect, it } from "vitest";
import { ApiVersions } from "#container/api-versions";

it("sends a file once where the org has given up the version that it would go to", async () => {
  const photos = "/services/data/v20.0/sobjects/Attachment";
  const versions = new ApiVersions(async () => ({ body: '[{ "version": "31.0" }, { "version": "60.0" }]' }));
  const sent: string[] = [];
  await versions.prepare(photos);
  await versions.ask(photos, async (address) => {
    sent.push(address);
    return { status: address === photos ? 410 : 201, body: "" };
  });
  expect(sent).toEqual(["/services/data/v31.0/sobjects/Attachment"]);
});
