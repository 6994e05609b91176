import { BaseObject } from "#lib/api/object";
import { KLOR } from "#lib/utils";

/** Receives the answer to a request. */
export interface Responds<Answer = unknown> {
  result(data: Answer): void;
  fault(data: unknown): void;
}

/** Decides which operations a screen's request needs. */
export class AbstractCommand extends BaseObject {
  executeAsync(_request: unknown, _responder?: unknown): void {}
}

/** Does the work of a request and answers its responder exactly once, even after a failure. */
export class AbstractOperation extends BaseObject {
  performAsync(_request: unknown, _responder?: unknown): void {}
}

/** Shows the answer to a request. */
export class AbstractResponder extends BaseObject implements Responds {
  result(_data: unknown): void {}

  fault(_data: unknown): void {}
}

const api = KLOR.Package("com.tarvonel.client.lib.api");
api.Class("AbstractCommand", AbstractCommand);
api.Class("AbstractOperation", AbstractOperation);
api.Class("AbstractResponder", AbstractResponder);
