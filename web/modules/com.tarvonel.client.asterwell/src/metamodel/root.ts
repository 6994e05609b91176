import { Event, EventDispatcher } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import type {
  ExplorerConfiguration,
  SearchField,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { SavedState } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { explorerSync, type SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";

/** Syncs that bring another configuration. */
const CONFIGURING = ["initial", "reset", "config"];

/** What the office has set up, for all screens. Fires "MODEL.UPDATE" each time that it is there anew. */
export interface Root extends ExplorerConfiguration {}
export class Root extends EventDispatcher {
  state: SavedState = {};
  /** The search over machines; its last definition counts, and without any fields none is set up. */
  advanceSearch: SearchField[] = [];
  advancedExpression?: string;
  /** The customer whose tree is shown. */
  accountId?: string;
  #configuration: ExplorerConfiguration = {};

  constructor() {
    super();
    explorerSync().bind<Event<SyncStatus>, Root>("SYNC.STATUS", this.#followSync, this);
  }

  initialize(): Promise<void> {
    return this.refresh();
  }

  /** What the office has taken away is gone. Everything stays as it was when it can't be read. */
  async refresh(): Promise<void> {
    const read = () => ask("ASTERWELL.GET_METADATA");
    // what is missing now would be missing until the next start
    const configuration = await withFallback(read().then(undefined, read), () => undefined);
    if (configuration) this.#take(configuration);
    this.triggerEvent(new Event("MODEL.UPDATE", this));
  }

  #take(configuration: ExplorerConfiguration): void {
    const earlier = Object.keys(this.#configuration).map((name) => [name, undefined]);
    Object.assign(this, Object.fromEntries(earlier), configuration);
    this.#configuration = configuration;
    const search = configuration.search?.flatMap(({ searches = [] }) => searches).at(-1);
    this.advanceSearch = search?.searchfields ?? [];
    this.advancedExpression = search?.advancedExpression;
  }

  #followSync({ data }: Event<SyncStatus>): void {
    if (data?.type === "complete" && CONFIGURING.includes(data.syncType!)) void this.refresh();
  }
}

KLOR.Package("com.tarvonel.client.asterwell.metamodel").Class("Root", Root);
