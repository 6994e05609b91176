import { expect, it, vi } from "vitest";
import type { Controller } from "#modules/com.tarvonel.client.mvc/src/impl";
import { relayToScreen } from "./relay-to-screen.ts";
import type {} from "./requests.ts";

it("answers a screen of another module as its request says, and leaves alone who brings a responder", () => {
  const Command = relayToScreen("ASTERWELL.GET_MORE_IBS", "onRead", { onError: "onError" });
  const operate = vi.fn();
  const command = new Command();
  command.setController({ getModel: () => ({ executeOperationAsync: operate }) } as unknown as Controller);

  const filters = [{ exprType: "root" as const }];
  const context = { getFilterExpressions: () => filters, onRead: vi.fn(), onError: vi.fn() };
  const params = { page: 1 };
  const asked = { parentIBId: "pump", context, params };
  command.executeAsync(asked);
  const [question, responder] = operate.mock.calls[0]!;
  expect(question).toEqual({ parentIBId: "pump", filters, page: 1 });
  responder.result(["seal"]);
  expect(context.onRead).toHaveBeenCalledExactlyOnceWith(["seal"], params);
  responder.fault(new Error("no table"));
  expect(context.onError).toHaveBeenCalledOnce();

  const own = { result: vi.fn(), fault: vi.fn() };
  command.executeAsync(asked, own);
  expect(operate.mock.lastCall!.slice(0, 2)).toEqual([asked, own]);
});
