import { expect, it } from "vitest";
import { startOrg } from "#org/org";

it("obeys a person on its own page, and no other page", async () => {
  const org = await startOrg();
  const press = (origin: string) =>
    fetch(org.address, {
      method: "POST",
      headers: { Origin: origin },
      body: new URLSearchParams({ toggle: "at most 10 records a page" }),
    });
  expect((await press("http://evil.example")).status).toBe(403);
  expect(org.switches.pageSize).toBe(2000);
  expect(await (await press(org.address)).text()).toMatch(/aria-pressed="true">at most 10 records/);
  expect(org.switches.pageSize).toBe(10);
  await org.stop();
});
