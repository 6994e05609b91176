/*
 * Registers the operations for an invented module whose dialog is a mock, so that the test itself
 * decides when somebody has finished signing.
 */
import { expect, it, vi } from "vitest";
import "#lib/framework";
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { answerOf } from "#modules/com.tarvonel.client.mvc/src/api";
import { registerOperations } from "./operations.ts";

it("opens another module's signature pad at each tap, but no second one while somebody signs", async () => {
  const module = "com.example.documents";
  registerOperations(module);
  let answer = (_signed: object) => {};
  const show = vi.fn(() => new Promise((signed) => (answer = signed)));
  KLOR.Package(`${module}.api`).Class("KLORSignatureDialog", BaseObject, { show });
  const tap = () => {
    const operation = KLOR.create<{ performAsync(...asked: object[]): void }>(
      `${module}.operations.CaptureHtmlSignature`,
    );
    return answerOf((responder) => operation.performAsync({}, responder));
  };
  const first = tap();
  // The first promise is still pending here, so this tap is declined before it reaches show.
  expect(await tap()).toMatchObject({ success: false });
  // An empty drawing still counts as a success; only its data is left out.
  answer({ data: "" });
  expect(await first).toMatchObject({ success: true });
  void tap();
  // These are the first and the third tap.
  expect(show).toHaveBeenCalledTimes(2);
});
