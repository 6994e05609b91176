import { Responder } from "./responder.ts";

type Caller = Record<string, (...heard: unknown[]) => unknown>;

/**
 * A responder for other modules, which create it with the screen or engine that waits. Our own code awaits `request` instead.
 *
 *     const GetTasksListResponder = tellCaller("onGetTasksListCompleted");
 *     new GetTasksListResponder(engine).result(tasks); // calls engine.onGetTasksListCompleted(tasks)
 *
 * Whatever else it is created with follows the answer. `failed` names the member that is called after a failure.
 */
export function tellCaller(completed: string, failed?: string) {
  return class extends Responder {
    readonly more: unknown[];

    constructor(
      readonly parent: Caller,
      ...more: unknown[]
    ) {
      super();
      this.more = more;
    }

    override result(answer?: unknown): unknown {
      return this.parent[completed]!(answer, ...this.more);
    }

    override fault(reason?: unknown): void {
      if (failed) this.parent[failed]!(reason);
    }
  };
}

/** The same for callers that pass a callback. */
export function callBack() {
  return class extends Responder {
    constructor(readonly callback?: { handler?(answer: unknown): void; context?: unknown } | null) {
      super();
    }

    override result(answer: unknown): void {
      this.callback?.handler?.call(this.callback.context, answer);
    }
  };
}
