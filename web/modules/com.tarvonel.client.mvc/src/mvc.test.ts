import { beforeAll, describe, expect, expectTypeOf, it, vi } from "vitest";
import "#lib/framework";
import { EventDispatcher } from "#lib/api";
import { Module as ClientModule, type Manifest } from "#lib/core";
import { KLOR } from "#lib/utils";
import "#modules/com.tarvonel.client.runtime/src/module";
import { CommandWithResponder, Operation, request } from "#modules/com.tarvonel.client.mvc/src/api";
import runtime from "../../com.tarvonel.client.runtime/manifest/module.json" with { type: "json" };
import mvc from "../manifest/module.json" with { type: "json" };
import type { Controller, Model, View } from "./impl.ts";
import "./module.ts";

interface Task {
  subject: string;
  open: boolean;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "TASKS.GET_TASKS_LIST": { ask: { open: boolean }; answer: Task[] };
    "TASKS.LOSE": { ask: string; answer: never };
    "TASKS.UNSERVED": { ask: string; answer: never };
    "TASKS.UNKNOWN": { ask: string; answer: never };
  }
}

const TASKS: Task[] = [
  { subject: "Call Northwind", open: true },
  { subject: "Order valves", open: false },
];
const tasks = KLOR.Package("com.tarvonel.client.test.tasks");

class Forward extends CommandWithResponder {
  override executeAsync(ask: unknown, responder: unknown): void {
    this._executeOperationAsync(ask, responder, { operationId: "TASKS.GET_TASKS_LIST" });
  }
}

class ForwardUnserved extends CommandWithResponder {
  override executeAsync(ask: unknown, responder: unknown): void {
    this._executeOperationAsync(ask, responder, { operationId: "TASKS.NOBODY" });
  }
}

class GetTasksList extends Operation<"TASKS.GET_TASKS_LIST"> {
  protected override async perform({ open }: { open: boolean }): Promise<Task[]> {
    if (open === undefined) throw new Error("The task table is missing");
    return TASKS.filter((task) => task.open === open);
  }
}

/** As if a module had been loaded with this in its manifest. */
const configuration = (name: string, data: object[]) => ({
  type: "com.tarvonel.client.runtime.namedinstance",
  id: name,
  config: { configure: { name, data } },
});

function createEngine(): EventDispatcher {
  const eventBus = new EventDispatcher();
  const instances = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
  instances.createNamedInstanceAsync<Controller>("CONTROLLER", {
    additionalParams: { eventBus },
    handler: (controller) =>
      instances.createNamedInstanceAsync<Model>("MODEL", { handler: (model) => controller.setModel(model) }),
  });
  return eventBus;
}

beforeAll(() => {
  tasks.Class("Forward", Forward);
  tasks.Class("ForwardUnserved", ForwardUnserved);
  tasks.Class("GetTasksList", GetTasksList);
  tasks.Class(
    "Home",
    class {
      constructor(readonly params: object) {}
    },
  );
  const home = { "component-id": "ROOTCONTAINER", "class-name": "com.tarvonel.client.test.tasks.Home" };
  const lost = { "component-id": "CHECKLISTROOTCONTAINER", "class-name": "com.tarvonel.client.test.tasks.Lost" };
  const feature = {
    ...mvc,
    id: "feature",
    defines: [
      configuration("CONTROLLER", [
        { event: "TASKS.GET_TASKS_LIST", command: "com.tarvonel.client.test.tasks.Forward" },
        { event: "TASKS.LOSE", command: "com.tarvonel.client.test.tasks.Forward" },
        { event: "TASKS.UNSERVED", command: "com.tarvonel.client.test.tasks.ForwardUnserved" },
      ]),
      configuration("MODEL", [
        { operationId: "TASKS.GET_TASKS_LIST", operation: "com.tarvonel.client.test.tasks.GetTasksList" },
      ]),
      configuration("TASKS.VIEW", [home, lost]),
      configuration("NOBODY.VIEW", [home]),
      {
        ...configuration("", []),
        config: { define: { name: "TASKS.VIEW", type: "com.tarvonel.client.mvc.impl.View" } },
      },
    ],
  };
  // the feature comes first: what it configures is defined by a later module
  const modules = [runtime, feature, mvc].map((manifest) => new ClientModule(KLOR.getClient(), manifest as Manifest));
  for (const module of modules) expect(module.resolveDefinitions() && module.resolveServices()).toBe(true);
});

describe("a request", () => {
  it("goes from the engine's bus through its command to the operation, and comes back with the answer", async () => {
    const answer = request(createEngine(), "TASKS.GET_TASKS_LIST", { open: true });
    expectTypeOf(await answer).toEqualTypeOf<Task[]>();
    expect(await answer).toEqual([TASKS[0]]);
  });

  it("reaches the engine that it was sent to, and no other", () => {
    const [asked, other] = [createEngine(), createEngine()];
    const heard = vi.fn();
    other.bind("TASKS.GET_TASKS_LIST", heard);
    request(asked, "TASKS.GET_TASKS_LIST", { open: true });
    expect(heard).not.toHaveBeenCalled();
  });

  it.each([
    ["TASKS.LOSE", "The task table is missing"],
    ["TASKS.UNSERVED", "No loaded module serves the operation TASKS.NOBODY"],
    ["TASKS.UNKNOWN", "No module answers TASKS.UNKNOWN"],
  ] as const)("that fails is heard of: %s", async (name, reason) => {
    await expect(request(createEngine(), name, "")).rejects.toThrow(reason);
  });
});

it("a view makes the screens that a page has", () => {
  KLOR.getClient()
    .getServiceInstance("com.tarvonel.client.niservice")!
    .createNamedInstanceAsync<View>("TASKS.VIEW", {
      handler: (view) => {
        expect(view.createComponent("ROOTCONTAINER")).toEqual({ params: { __view: view } });
        expect(view.createComponent("CHECKLISTROOTCONTAINER")).toBeUndefined();
        expect(view.createComponent("ELSEWHERE")).toBeUndefined();
      },
    });
});
