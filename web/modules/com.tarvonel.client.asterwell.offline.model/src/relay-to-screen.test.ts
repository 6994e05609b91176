/*
 * Runs a command from `relayToScreen` against an `ExplorerOperation` whose `perform` is a mock, so
 * that requests take the path through command, model and operation. One test passes a `context`
 * and expects the answer in its `onRead`; the other passes a responder and expects the fault
 * there. Both share `perform`, so each queues outcomes that are used up once.
 */
import { expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import type { Answer, Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Controller } from "#modules/com.tarvonel.client.mvc/src/impl";
import { ExplorerOperation } from "./explorer-operation.ts";
import { relayToScreen } from "./relay-to-screen.ts";
import type { Machine } from "./requests.ts";

type Name = "ASTERWELL.GET_MORE_IBS";

KLOR.getLoggingService().setTargetSettings({});

const perform = vi.fn<(question: Ask<Name>) => Promise<Answer<Name>>>();

class GetParts extends ExplorerOperation<Name> {
  /**
   * What the screen's member receives when `perform` rejects: the second round of the first test
   * expects this empty list.
   */
  protected override readonly failure = [];
  protected override perform = perform;
}

/** Sends a request to the command, as the event bus does. */
function send(request: object, responder?: object): void {
  const command = new (relayToScreen("ASTERWELL.GET_MORE_IBS", "onRead"))();
  const model = { executeOperationAsync: (...asked: [never, never]) => new GetParts().performAsync(...asked) };
  command.setController({ getModel: () => model } as unknown as Controller);
  command.executeAsync(request as Ask<Name>, responder as never);
}

const FILTERS = [{ exprType: "root" as const }];
const SEAL = [{ Id: "seal" } as Machine];

it("answers a screen of another module also after a failure, and gives it its own data back", async () => {
  const context = { getFilterExpressions: () => FILTERS, onRead: vi.fn() };
  const params = { accountId: "mill", parentIBId: "not asked for" };
  // The order matches the loop below: the first request gets `SEAL`, the second fails and is
  // answered with `[]`.
  perform.mockResolvedValueOnce(SEAL).mockRejectedValueOnce(new Error("No table"));
  for (const answer of [SEAL, []]) {
    send({ parentIBId: "pump", context, params });
    // `send` returns nothing to await, so the call has to be polled for.
    await vi.waitFor(() => expect(context.onRead).toHaveBeenLastCalledWith(answer, params));
    // The request's own "pump" wins over the `parentIBId` in `params`, which only adds
    // `accountId`; the filters come from the context.
    expect(perform).toHaveBeenLastCalledWith({ parentIBId: "pump", accountId: "mill", filters: FILTERS });
  }
});

it("tells the explorer's own screens of a failure", async () => {
  const responder = { result: vi.fn(), fault: vi.fn() };
  const failure = new Error("No table");
  perform.mockRejectedValueOnce(failure);
  send({ parentIBId: "pump" }, responder);
  await vi.waitFor(() => expect(responder.fault).toHaveBeenCalledExactlyOnceWith(failure));
});
