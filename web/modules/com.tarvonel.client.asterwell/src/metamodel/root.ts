import { Event, EventDispatcher } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import type {
  ExplorerConfiguration,
  SearchField,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { SavedState } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { explorerSync, type SyncStatus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";

/** Syncs that download the configuration again. */
const CONFIGURING = ["initial", "reset", "config"];

/** Settings for screens. Other modules extend this class for their own. */
class AbstractMetamodel extends EventDispatcher {
  initialize(): unknown {
    return undefined;
  }

  refresh(): unknown {
    return undefined;
  }
}

/** The office's settings, for all screens. Fires "MODEL.UPDATE" each time they have been read. */
export interface Root extends ExplorerConfiguration {}
export class Root extends AbstractMetamodel {
  state: SavedState = {};
  /** The fields of the machine search, from the last of its definitions. Empty if the office hasn't configured one. */
  advanceSearch: SearchField[] = [];
  advancedExpression?: string;
  /** The customer whose tree is shown. */
  accountId?: string;
  #configuration: ExplorerConfiguration = {};

  constructor() {
    super();
    this.#take({});
    explorerSync().bind<Event<SyncStatus>, Root>("SYNC.STATUS", this.#followSync, this);
  }

  override initialize(): Promise<void> {
    return this.refresh();
  }

  /** Reads the configuration again. If that fails, everything stays as it was. */
  override async refresh(): Promise<void> {
    const read = () => ask("ASTERWELL.GET_METADATA");
    // a second try, since settings that are missing here would be missing until the next start
    const configuration = await withFallback(read().then(undefined, read), () => undefined);
    if (configuration) this.#take(configuration);
    this.triggerEvent(new Event("MODEL.UPDATE", this));
  }

  #take(configuration: ExplorerConfiguration): void {
    const earlier = Object.keys(this.#configuration).map((name) => [name, undefined]);
    Object.assign(this, Object.fromEntries(earlier), emptyLists(), configuration);
    this.#configuration = configuration;
    const search = configuration.search?.flatMap(({ searches = [] }) => searches).at(-1);
    this.advanceSearch = search?.searchfields ?? [];
    this.advancedExpression = search?.advancedExpression;
  }

  #followSync({ data }: Event<SyncStatus>): void {
    if (data?.type === "complete" && CONFIGURING.includes(data.syncType!)) void this.refresh();
  }
}

/** What screens find where the office has configured nothing. */
function emptyLists(): object {
  const records = ["ib", "loc", "sloc", "acc"].flatMap((kind) => [`${kind}PriorityFields`, `${kind}HiddenFields`]);
  const searches = ["ib", "product"].flatMap((kind) => [`${kind}DisplayFields`, `${kind}SearchFields`]);
  return Object.fromEntries(["filters", "actions", ...records, ...searches].map((name) => [name, []]));
}

const metamodel = KLOR.Package("com.tarvonel.client.asterwell.metamodel");
metamodel.Class("AbstractMetamodel", AbstractMetamodel);
metamodel.Class("Root", Root);
