import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { Workspaces } from "#container/workspace";

it("finds a technician's work again when the org has got a login page of its own", () => {
  const folder = mkdtempSync(join(tmpdir(), "technicians-"));
  const workspaces = new Workspaces(folder, Buffer.alloc(32), { write: () => {} });
  const ownerAt = (org: string, technician: string) => workspaces.ownerOf(org, `${org}/id/00D1/${technician}`);
  const owner = ownerAt("https://login.example.com", "0051");
  workspaces.preferencesOf(owner);
  expect(ownerAt("https://acme.example.com", "0051")).toBe(owner);
  expect(ownerAt("https://acme.example.com", "0052")).not.toBe(owner);
  expect(ownerAt("http://127.0.0.1:4748", "0051")).not.toBe(owner); // a demonstration
  rmSync(folder, { recursive: true });
});
