/*
 * Checks that marks, places and ids stay right while nodes move, change names or go away. Each
 * test links its nodes by hand through `children` and passes the top ones to `replace`, which sets
 * every `parentId` and indexes them. The steps of a test share one tree, so their order matters.
 */
import { expect, it } from "vitest";
import { references } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { InstalledBase } from "./installed-base.ts";
import { nodeOf } from "./node.ts";

it("marks what lacks a value, and all above it, wherever it goes", () => {
  const tree = new InstalledBase();
  const [hall, yard] = ["hall", "yard"].map((Id) => nodeOf({ Id, Name: Id }, "LOCATION"));
  const [filler, pump, seal] = ["filler", "pump", "seal"].map((Id) => nodeOf({ Id, Name: Id }, "IB"));
  filler!.children = [pump!, seal!];
  hall!.children = [filler!];
  // No node has the id "gone", so it adds no mark.
  tree.replace([hall!, yard!], ["pump", "gone"]);
  const marked = () => [hall!, yard!, filler!, pump!, seal!].filter((node) => tree.isMarked(node)).map(({ id }) => id);
  expect(marked()).toEqual(["hall", "filler", "pump"]);
  tree.mark("seal");
  tree.mark("pump", false);
  expect(marked()).toEqual(["hall", "filler", "seal"]);
  // The seal is cut out of the filler first, so hall and filler, marked only because of it, lose
  // their marks to the yard.
  tree.insert([seal!], "yard");
  expect(marked()).toEqual(["yard", "seal"]);
  tree.rename("seal", "");
  expect(tree.find("yard")!.children.map(({ text }) => text)).toEqual(["(IB) seal"]);
  // The seal goes with the yard. Its id still counts as incomplete, but leads to no node and so
  // marks nothing.
  tree.remove(yard!);
  expect([tree.find("seal"), marked()]).toEqual([undefined, []]);
});

it("moves a record to where it says that it belongs, if that is shown", () => {
  const tree = new InstalledBase();
  const [hall, cellar] = ["hall", "cellar"].map((Id) => nodeOf({ Id, Name: Id }, "LOCATION"));
  hall!.children = [cellar!];
  tree.replace([hall!], []);
  // The calls run in turn: the hall can't go below its own cellar until the third one has put the
  // cellar at the top.
  const moves = [
    ["cellar", { Parent: "elsewhere", Account: "dairy" }],
    ["hall", { Parent: "cellar" }], // the tree may not show the record's latest place
    ["cellar", { Parent: "", Account: "dairy" }],
    ["hall", { Parent: "cellar" }],
  ] as const;
  expect(moves.map(([id, record]) => tree.place(id, references(record)))).toEqual([
    "elsewhere",
    "elsewhere",
    "moved",
    "moved",
  ]);
  expect([tree.top, cellar!.children]).toEqual([[cellar], [hall]]);
});

it("follows a page that knows a new record by the id that it had before a sync", () => {
  const tree = new InstalledBase();
  const [hall, cellar] = ["hall", "cellar"].map((Id) => nodeOf({ Id, Name: Id }, "LOCATION"));
  tree.replace([hall!, cellar!], []);
  // From here on, the old id leads to the node "cellar", and `mark` stores the node's id, not the
  // old one.
  addOpenRecordRemoteId("cellar_local_1", "cellar");
  tree.rename("cellar_local_1", "Vault");
  tree.mark("cellar_local_1");
  expect(tree.place("cellar_local_1", references({ Parent: "hall" }))).toBe("moved");
  expect([cellar!.text, tree.isIncomplete(cellar!), hall!.children]).toEqual(["Vault", true, [cellar]]);
});
