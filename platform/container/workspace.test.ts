/*
 * Checks on real files in temporary folders that a technician's work is found again and that
 * damage to the database is noticed without losing what is left. The tests overwrite or cut the
 * database file or its write-ahead log while no connection uses it, then open the workspace and
 * look at what it reports and which files remain.
 */
import {
  closeSync,
  cpSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { Workspaces } from "#container/workspace";

it("finds a technician's work again when the org has got a login page of its own", () => {
  const folder = mkdtempSync(join(tmpdir(), "technicians-"));
  const workspaces = new Workspaces(folder, Buffer.alloc(32), { write: () => {} });
  const ownerAt = (org: string, technician: string) => workspaces.ownerOf(org, `${org}/id/00D1/${technician}`);
  const owner = ownerAt("https://login.example.com", "0051");
  // Creates the folder "login.example.com-00D1-0051". Without it, the next line would find no
  // folder ending in "-00D1-0051" and would get a new name.
  workspaces.preferencesOf(owner);
  expect(ownerAt("https://acme.example.com", "0051")).toBe(owner);
  expect(ownerAt("https://acme.example.com", "0052")).not.toBe(owner);
  expect(ownerAt("http://127.0.0.1:4748", "0051")).not.toBe(owner); // all demonstrations share the same ids
  rmSync(folder, { recursive: true });
});

it("tells of damage once, so that whoever tries again gets at what is still whole", () => {
  const folder = mkdtempSync(join(tmpdir(), "technicians-"));
  const workspace = new Workspaces(folder, Buffer.alloc(32), { write: () => {} }).of("ann", "device");
  const run = (text: string) => workspace.database.run([{ text }], true).records;
  for (const table of ["Small", "Big"]) run(`CREATE TABLE ${table} (Id)`);
  // A value of this size spreads over many database pages, so the damage from byte 30,000 on hits
  // Big and leaves Small readable.
  run(`INSERT INTO Big VALUES ('${"x".repeat(50_000)}')`);
  // Closing brings the changes from the log into the main file, which is the one damaged next.
  workspace.close();
  overwrite(join(folder, "ann", "device", "database", "klor.db"), 30_000, 5000);

  // Opening alone doesn't reach the damaged pages; only the query on Big does.
  expect(workspace.takeDamage()).toBe(false);
  expect(() => run("SELECT * FROM Big")).toThrow("malformed");
  // The first call closes the database, so the second one opens it afresh and knows of no damage.
  expect([workspace.takeDamage(), workspace.takeDamage()]).toEqual([true, false]);
  expect(run("SELECT * FROM Small")).toBe("[]");
  workspace.close();
  rmSync(folder, { recursive: true });
});

/** Damages a part of a file. */
function overwrite(path: string, position: number, length: number): void {
  const file = openSync(path, "r+");
  writeSync(file, Buffer.alloc(length), 0, length, position);
  closeSync(file);
}

// `damage` gets the path of the main file and adds "-wal" itself where it is after the log.
it.each<[string, damage: (file: string) => void, isKept?: boolean]>([
  ["after its database was emptied", (file) => truncateSync(file)],
  ["that is damaged at its beginning", (file) => overwrite(`${file}-wal`, 0, 32)],
  ["that is damaged in the middle", (file) => overwrite(`${file}-wal`, 10_000, 100)],
  [
    "unless it lacks only the last change, as after a power cut",
    (file) => truncateSync(`${file}-wal`, statSync(`${file}-wal`).size - 100),
    false,
  ],
])("keeps a log %s", (_, damage, isKept = true) => {
  const folder = mkdtempSync(join(tmpdir(), "technicians-"));
  // New `Workspaces` each time, as one instance would hand out the workspace it has already
  // opened.
  const open = (owner: string) => new Workspaces(folder, Buffer.alloc(32), { write: () => {} }).of(owner, "device");
  const workspace = open("ann");
  const run = (text: string) => workspace.database.run([{ text }], true);
  for (const name of "ABCDEF") run(`CREATE TABLE ${name} (Id)`);
  // a copy of the open files is what a power cut leaves
  for (const owner of ["bob", "eve"]) cpSync(join(folder, "ann"), join(folder, owner), { recursive: true });
  workspace.close();
  const database = join(folder, "bob", "device", "database");
  damage(join(database, "klor.db"));
  // Read after the damage, because the log has to be kept just as it was found.
  const log = readFileSync(join(database, "klor.db-wal"));

  const damaged = open("bob");
  // Eve's copy is left undamaged, which shows that a leftover log alone doesn't count as damage.
  expect([damaged.takeDamage(), open("eve").takeDamage()]).toEqual([isKept, false]);
  damaged.takeDamage(); // somebody tries again, which opens it again
  damaged.close();
  // Compares contents, so the kept log may have any name within this folder.
  expect(readdirSync(database).some((name) => readFileSync(join(database, name)).equals(log))).toBe(isKept);
  rmSync(folder, { recursive: true });
});
