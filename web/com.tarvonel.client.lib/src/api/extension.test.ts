/*
 * Runs two extensions, one of whose classes doesn't exist, against a stubbed client, and checks
 * when and how the run fails.
 */
import { setTimeout as wait } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import { AbstractExtension, ExtensionRunner } from "#lib/api";
import { KLOR } from "#lib/utils";

it("fails without an exception, and after the others have ended, when a module does not bring the class that it names", async () => {
  let hasEnded = false;
  const perform = vi.fn(async () => {
    await wait(20);
    hasEnded = true;
  });
  const tests = KLOR.Package("com.tarvonel.client.test");
  tests.Class(
    "Updater",
    class extends AbstractExtension {
      override perform = perform;
    },
  );
  // "Missing" comes first, so its failure is there before the other one has even started.
  const definitions = ["Missing", "Updater"].map((name) => ({
    config: { event: "saved", "class-name": `${tests.name}.${name}` },
  }));
  const client = { getDeclaration: () => ({}), getDefinitionsFor: () => definitions };
  Object.assign(KLOR, { getClient: () => client });
  const run = ExtensionRunner.run({}, "saved");
  // Extensions start synchronously within run, so nothing needs to be awaited before this check.
  expect(perform).toHaveBeenCalledOnce();
  await expect(Promise.resolve(run)).rejects.toThrow("Missing");
  expect(hasEnded).toBe(true);
});
