import { cpSync, mkdtempSync, openSync, rmSync, statSync, truncateSync, writeSync } from "node:fs";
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

it("tells of damage once, so that whoever tries again gets at what is still whole", () => {
  const folder = mkdtempSync(join(tmpdir(), "technicians-"));
  const workspace = new Workspaces(folder, Buffer.alloc(32), { write: () => {} }).of("ann", "device");
  const run = (text: string) => workspace.database.run([{ text }], true).records;
  for (const table of ["Small", "Big"]) run(`CREATE TABLE ${table} (Id)`);
  run(`INSERT INTO Big VALUES ('${"x".repeat(50_000)}')`);
  workspace.close();
  const file = openSync(join(folder, "ann", "device", "database", "klor.db"), "r+");
  writeSync(file, Buffer.alloc(5000), 0, 5000, 30_000);

  expect(workspace.takeDamage()).toBe(false);
  expect(() => run("SELECT * FROM Big")).toThrow("malformed");
  expect([workspace.takeDamage(), workspace.takeDamage()]).toEqual([true, false]);
  expect(run("SELECT * FROM Small")).toBe("[]");
  workspace.close();
  rmSync(folder, { recursive: true });
});

it("keeps the log of a database whose file has been emptied", () => {
  const folder = mkdtempSync(join(tmpdir(), "technicians-"));
  const open = (owner: string) => new Workspaces(folder, Buffer.alloc(32), { write: () => {} }).of(owner, "device");
  const workspace = open("ann");
  workspace.database.run([{ text: "CREATE TABLE Unsent (Id)" }], true);
  cpSync(join(folder, "ann"), join(folder, "bob"), { recursive: true }); // as a power cut leaves it
  workspace.close();
  const file = join(folder, "bob", "device", "database", "klor.db");
  truncateSync(file);
  const { size } = statSync(`${file}-wal`);

  expect(open("bob").takeDamage()).toBe(true);
  expect(statSync(`${file}-wal`).size).toBe(size);
  rmSync(folder, { recursive: true });
});
