import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The data that one module contributes to a named instance. */
export interface InstanceConfiguration<Item> {
  data: readonly Item[];
}

/** An object that features request by name, and that all modules can configure. */
export class AbstractNamedInstance<Item = unknown, Params = unknown> extends BaseObject {
  /** Called once, with the data that all modules configure under the name, and with the creator's parameters. */
  initialize(_name: string, _configurations: readonly InstanceConfiguration<Item>[], _params?: Params): void {}
}

KLOR.Package("com.tarvonel.client.runtime.api").Class("AbstractNamedInstance", AbstractNamedInstance);
