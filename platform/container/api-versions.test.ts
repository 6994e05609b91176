/*
 * Tries ApiVersions on a made-up org that first doesn't answer and then serves only version 31,
 * though it also lists 21.
 */
import { expect, it } from "vitest";
import { ApiVersions } from "#container/api-versions";

const photos = (version: number) => `/services/data/v${version}.0/sobjects/Attachment`;

it("sends a file once where the org has given up the versions that it would go to, also one that it still lists", async () => {
  let isSilent = true;
  const versions = new ApiVersions(async (address) => {
    if (isSilent) throw new Error("No answer");
    if (address === "/services/data/") return { status: 200, body: '[{ "version": "21.0" }, { "version": "31.0" }]' };
    return { status: address === "/services/data/v31.0/" ? 200 : 410, body: "" };
  });
  const sent: string[] = [];
  await versions.prepare(photos(20)); // without an answer, the file is sent all the same
  isSilent = false;
  // The failed trial was forgotten, so this one runs: 20 gives 410, 21 from the list does too, 31
  // answers 200 and is remembered for the file.
  await versions.prepare(photos(20));
  await versions.ask(photos(20), async (address) => {
    sent.push(address);
    return { status: address === photos(31) ? 201 : 410, body: "" };
  });
  expect(sent).toEqual([photos(31)]);
});
