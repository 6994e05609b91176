/*
 * Sends requests through engines built from manifests, and checks who hears the answer or the
 * failure. The setup registers the sample commands and operations by class name and resolves the
 * modules once. After that, a test that needs an engine creates its own: a bus with a controller
 * and a model. A request travels as an event on that bus to the configured command, from there
 * through the model to an operation, and back to the responder. Some tests leave the engine out
 * and call an operation directly, or check types alone.
 */
import { beforeAll, describe, expect, expectTypeOf, it, vi } from "vitest";
import "#lib/framework";
import { Event, EventDispatcher } from "#lib/api";
import { Module as ClientModule, type Manifest } from "#lib/core";
import { KLOR } from "#lib/utils";
import "#modules/com.tarvonel.client.runtime/src/module";
import {
  Command,
  CommandWithResponder,
  Operation,
  relay,
  request,
  responderOf,
  type Waiting,
} from "#modules/com.tarvonel.client.mvc/src/api";
import runtime from "../../com.tarvonel.client.runtime/manifest/module.json" with { type: "json" };
import mvc from "../manifest/module.json" with { type: "json" };
import type { Controller, Model, View } from "./impl.ts";
import "./module.ts";

interface Task {
  subject: string;
  open: boolean;
}

/**
 * Declaration merging adds the names used here to those that `request`, `relay` and `Operation`
 * accept. An entry without `ask` can be sent without a question, and `never` marks the requests
 * that are expected to fail.
 */
declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "MVCTEST.FIND_TASKS": { ask: { open: boolean }; answer: Task[] };
    "MVCTEST.COUNT_TASKS": { ask: { open: boolean }; answer: number };
    "MVCTEST.LOSE_TASKS": { answer: never };
    "MVCTEST.LOSE_SOME_TASKS": { answer: Task[] };
    "MVCTEST.UNSERVED": { answer: never };
    "MVCTEST.UNWRITTEN": { answer: never };
    "MVCTEST.UNKNOWN": { answer: never };
  }
}

/**
 * One task is open and one isn't, so either value of `open` picks exactly one of them.
 */
const TASKS: Task[] = [
  { subject: "Call Northwind", open: true },
  { subject: "Order valves", open: false },
];

class FindTasks extends Operation<"MVCTEST.FIND_TASKS"> {
  /**
   * The default replaces undefined but not null. A null that got this far would match no task, so
   * the test that sends `open: null` also proves that nulls are dropped on the way.
   */
  protected override async perform({ open = true }: { open?: boolean }): Promise<Task[]> {
    return TASKS.filter((task) => task.open === open);
  }
}

class LoseTasks extends Operation<"MVCTEST.LOSE_TASKS"> {
  /**
   * Throws before there is a promise, whereas `LoseSomeTasks` rejects one, so both ways to fail
   * are covered.
   */
  protected override perform(): never {
    throw new Error("The task table is missing");
  }
}

class LoseSomeTasks extends Operation<"MVCTEST.LOSE_SOME_TASKS"> {
  protected override async perform(): Promise<never> {
    throw new Error("Half of the task table is missing");
  }

  /**
   * Takes the place of the failure: the caller gets an empty list and never hears of the error.
   */
  protected override recover(): Task[] {
    return [];
  }
}

class CountTasks extends Command<"MVCTEST.COUNT_TASKS"> {
  override async executeAsync(ask: { open: boolean }, responder?: Waiting<number>): Promise<void> {
    // The command asks an operation and answers with a value of its own. For `open: false` one
    // task comes back, so the answer is 1.
    const tasks = await this.operate("MVCTEST.FIND_TASKS", ask);
    responderOf(responder).result(tasks.length);
  }
}

class SeeLoss extends CommandWithResponder<"MVCTEST.LOSE_TASKS"> {
  override executeAsync(ask: undefined, responder?: Waiting<never>): void {
    super.executeAsync(ask, responder);
    // The operation gets this command as its responder, and the real responder goes to `super`
    // alone. The outcome therefore passes through the command before anybody else can hear it.
    this._executeOperationAsync(ask, this, { operationId: "MVCTEST.LOSE_TASKS" });
  }
}

/** Passes the answer to other code than the responder. */
class SeeLossElsewhere extends SeeLoss {
  /**
   * Static, because the engine creates the command and the test never holds the instance.
   */
  static readonly heard = vi.fn();

  override executeAsync(ask: undefined): void {
    super.executeAsync(ask);
  }

  /**
   * The rest parameter passes the arguments on as they came, so a call without an argument stays
   * different from a call with undefined. The test expects the former after a failure.
   */
  override result(...answer: [answer?: never]): void {
    SeeLossElsewhere.heard(...answer);
  }
}

/**
 * The keys become the class names under `test.tasks`, so they must match the names in the
 * configurations below. `Unwritten` and `Lost` are configured there but have no class here.
 */
const classes = {
  FindTasks,
  LoseTasks,
  LoseSomeTasks,
  CountTasks,
  SeeLoss,
  SeeLossElsewhere,
  RelayLoseSomeTasks: relay("MVCTEST.LOSE_SOME_TASKS"),
  RelayFindTasks: relay("MVCTEST.FIND_TASKS"),
  RelayUnserved: relay("MVCTEST.UNSERVED"),
  Home: class {
    /**
     * Keeps its parameters, so that a test can see the `__view` that the view adds.
     */
    constructor(readonly params: object) {}
  },
};

/** The same as a loaded module with this configuration in its manifest. */
const configuration = (name: string, data: object[]) => ({
  type: "com.tarvonel.client.runtime.namedinstance",
  id: name,
  config: { configure: { name, data } },
});

/**
 * The client is shared, but the bus, which the controller gets as a parameter, is new for each
 * call. That keeps the requests of one test away from the engines of another.
 */
function createEngine(): EventDispatcher {
  const eventBus = new EventDispatcher();
  const instances = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
  instances.createNamedInstanceAsync<Controller>("CONTROLLER", {
    additionalParams: { eventBus },
    // Instances are handed over through callbacks, so the model can be set only once both handlers
    // have been called.
    handler: (controller) =>
      instances.createNamedInstanceAsync<Model>("MODEL", { handler: (model) => controller.setModel(model) }),
  });
  return eventBus;
}

beforeAll(() => {
  for (const [name, each] of Object.entries(classes)) KLOR.Package("test.tasks").Class(name, each);
  const home = { "component-id": "ROOTCONTAINER", "class-name": "test.tasks.Home" };
  const lost = { "component-id": "CHECKLISTROOTCONTAINER", "class-name": "test.tasks.Lost" };
  const feature = {
    ...mvc,
    id: "feature",
    defines: [
      configuration("CONTROLLER", [
        { event: "MVCTEST.FIND_TASKS", command: "test.tasks.RelayFindTasks" },
        { event: "MVCTEST.COUNT_TASKS", command: "test.tasks.CountTasks" },
        { event: "MVCTEST.LOSE_TASKS", command: "test.tasks.SeeLoss" },
        { event: "MVCTEST.LOSE_TASKS_ELSEWHERE", command: "test.tasks.SeeLossElsewhere" },
        { event: "MVCTEST.LOSE_SOME_TASKS", command: "test.tasks.RelayLoseSomeTasks" },
        { event: "MVCTEST.UNSERVED", command: "test.tasks.RelayUnserved" },
        { event: "MVCTEST.UNWRITTEN", command: "test.tasks.Unwritten" },
      ]),
      configuration("MODEL", [
        { operationId: "MVCTEST.FIND_TASKS", operation: "test.tasks.FindTasks" },
        { operationId: "MVCTEST.LOSE_TASKS", operation: "test.tasks.LoseTasks" },
        { operationId: "MVCTEST.LOSE_SOME_TASKS", operation: "test.tasks.LoseSomeTasks" },
      ]),
      configuration("TASKS.VIEW", [home, lost]),
      configuration("NOBODY.VIEW", [home]),
      {
        ...configuration("", []),
        config: { define: { name: "TASKS.VIEW", type: "com.tarvonel.client.mvc.impl.View" } },
      },
    ],
  };
  // the feature comes first, although a later module defines the instances that it configures
  const modules = [runtime, feature, mvc].map((manifest) => new ClientModule(KLOR.getClient(), manifest as Manifest));
  // Services are resolved only if the definitions were, and a false from either one fails the
  // whole setup.
  for (const module of modules) expect(module.resolveDefinitions() && module.resolveServices()).toBe(true);
});

describe("a request", () => {
  it("goes from the engine's bus through its command to operations, and comes back with the answer", async () => {
    const engine = createEngine();
    const tasks = await request(engine, "MVCTEST.FIND_TASKS", { open: true });
    // Checked by the type checker alone; at run time this does nothing.
    expectTypeOf(tasks).toEqualTypeOf<Task[]>();
    expect(tasks).toEqual([TASKS[0]]);
    expect(await request(engine, "MVCTEST.COUNT_TASKS", { open: false })).toBe(1);
  });

  it("may come from a plain script, with null for what it leaves out and a function for the answer", async () => {
    const engine = createEngine();
    // The responder is the promise's own resolve function, without a counterpart for faults.
    const answer = await new Promise((responder) => {
      engine.triggerEvent(new Event("MVCTEST.FIND_TASKS", engine, { request: { open: null }, responder }));
    });
    expect(answer).toEqual([TASKS[0]]);
  });

  it("that fails reaches whoever its answer would reach", async () => {
    const engine = createEngine();
    const answer = await new Promise((responder) => {
      engine.triggerEvent(new Event("MVCTEST.LOSE_TASKS", engine, { request: undefined, responder }));
    });
    // A bare function can't be told of a fault, so it is called with undefined. Without that call
    // the promise above would never settle.
    expect(answer).toBeUndefined();
    engine.triggerEvent(new Event("MVCTEST.LOSE_TASKS_ELSEWHERE", engine, {}));
    await vi.waitFor(() => expect(SeeLossElsewhere.heard).toHaveBeenCalledExactlyOnceWith());
  });

  it("that fails is answered with what its operation has for that case", async () => {
    expect(await request(createEngine(), "MVCTEST.LOSE_SOME_TASKS")).toEqual([]);
  });

  it("is answered once by an operation that calls on what it replaces", async () => {
    class Count extends Operation<"MVCTEST.COUNT_TASKS"> {
      override performAsync(ask: { open: boolean }, waiting?: Waiting<number>): void {
        super.performAsync(ask, waiting);
        // The timer lets anything that `super` answers by promise come first. Such an answer would
        // stand before the 3 in the list and fail the test.
        setTimeout(() => responderOf(waiting).result(3));
      }
    }
    const answers: unknown[] = [];
    // Serves as both result and fault, so an unwanted failure would show up in the list too.
    const note = (answer: unknown) => void answers.push(answer);
    new Count().performAsync({ open: true }, { result: note, fault: note });
    await vi.waitFor(() => expect(answers).toEqual([3]));
  });

  it("whose answer is known is answered within the call, and an error in the caller's own code isn't its fault", async () => {
    class Count extends Operation<"MVCTEST.COUNT_TASKS"> {
      /**
       * Returns a plain number instead of a promise, which is what allows the answer to arrive
       * before `performAsync` returns.
       */
      protected override perform(): number {
        return TASKS.length;
      }
    }
    const [answers, faults, errors] = [[] as unknown[], vi.fn(), vi.fn()];
    process.once("unhandledRejection", errors);
    const result = (answer: unknown) => {
      answers.push(answer);
      // The error must surface as an unhandled rejection. If it were taken for a failure of the
      // operation, the caller would get a fault after a result.
      throw new Error("The caller's code fails");
    };
    new Count().performAsync({ open: true }, { result, fault: faults });
    expect(answers).toEqual([2]);
    await vi.waitFor(() => expect(errors).toHaveBeenCalledOnce());
    // Checked after the rejection has been reported, since a fault could also arrive late.
    expect(faults).not.toHaveBeenCalled();
  });

  it("reaches the engine that it was sent to, and no other", () => {
    // Both engines have the same client and configuration, so nothing but the bus tells them
    // apart.
    const [asked, other] = [createEngine(), createEngine()];
    const heard = vi.fn();
    other.bind("MVCTEST.FIND_TASKS", heard);
    request(asked, "MVCTEST.FIND_TASKS", { open: true });
    expect(heard).not.toHaveBeenCalled();
  });

  // Each row breaks at a different station. The operation of the first throws. The second has a
  // command but no entry in the model, the third has a command whose class doesn't exist, and the
  // fourth has no command in the feature's configuration. `as const` keeps the names literal, as
  // `request` demands.
  it.each([
    ["MVCTEST.LOSE_TASKS", "The task table is missing"],
    ["MVCTEST.UNSERVED", "No loaded module serves the operation MVCTEST.UNSERVED"],
    ["MVCTEST.UNWRITTEN", "There is no class test.tasks.Unwritten"],
    ["MVCTEST.UNKNOWN", "No module answers MVCTEST.UNKNOWN"],
  ] as const)("that fails is heard of: %s", async (name, reason) => {
    await expect(request(createEngine(), name)).rejects.toThrow(reason);
  });

  it("does not compile with a wrong name, question or answer", () => {
    // The type checker complains if an expected error is absent. The calls still run, on a bus
    // without a controller, so each one swallows its rejection.
    const engine = new EventDispatcher();
    // @ts-expect-error: a misspelt name
    request(engine, "MVCTEST.FIND_TASK", { open: true }).then(null, () => {});
    // @ts-expect-error: a missing question
    request(engine, "MVCTEST.FIND_TASKS").then(null, () => {});
    // @ts-expect-error: a wrong field
    request(engine, "MVCTEST.FIND_TASKS", { closed: true }).then(null, () => {});
    // @ts-expect-error: a misspelt name
    class Misspelt extends Operation<"MVCTEST.FIND_TASK"> {}
    class Unanswered extends Operation<"MVCTEST.FIND_TASKS"> {
      // @ts-expect-error: a missing answer
      protected override async perform(): Promise<void> {}
    }
    expect([Misspelt, Unanswered]).toHaveLength(2);
  });
});

it("a view makes the screens that a page has", () => {
  KLOR.getClient()
    .getServiceInstance("com.tarvonel.client.niservice")!
    .createNamedInstanceAsync<View>("TASKS.VIEW", {
      handler: (view) => {
        // `toEqual` ignores the class, so a plain object can be compared with the `Home` screen.
        expect(view.createComponent("ROOTCONTAINER")).toEqual({ params: { __view: view } });
        // This id is configured, but its class was never registered; the next one isn't configured
        // at all. Both give undefined instead of an error.
        expect(view.createComponent("CHECKLISTROOTCONTAINER")).toBeUndefined();
        expect(view.createComponent("ELSEWHERE")).toBeUndefined();
      },
    });
});
