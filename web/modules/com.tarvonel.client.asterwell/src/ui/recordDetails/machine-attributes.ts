import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { IBNode } from "../ibtree/node.ts";
import { AttributeChanges } from "./attribute-changes.ts";
import {
  type Attribute,
  areOffices,
  inTurn,
  latestFirst,
  payloadOf,
  readAttributes,
  type Section,
  type StoredAttributes,
} from "./stored-attributes.ts";

/** The values of an earlier day. */
interface Past {
  day: string;
  sections: Section[];
}

/** What is measured at a machine, and how it was on an earlier day. It stays that machine's when the screen shows another. */
export class MachineAttributes {
  readonly sections: Section[];
  readonly previous?: Past;
  /** Whether they are the machine's own already. */
  readonly isStored: boolean;
  readonly changes: AttributeChanges;

  private constructor(
    machine: IBNode,
    { payload, history }: StoredAttributes,
    /** Whether only the office may write them down. */
    readonly isFixed: boolean,
  ) {
    this.changes = new AttributeChanges(machine);
    this.sections = payload.fields;
    this.isStored = history !== undefined;
    const [, previous] = latestFirst(history ?? []);
    this.previous = previous && pastOf(previous);
  }

  /** Undefined for a machine at which nothing is measured. */
  static async of(machine: IBNode): Promise<MachineAttributes | undefined> {
    try {
      const stored = await inTurn(() => readAttributes(machine));
      return stored && new MachineAttributes(machine, stored, await areOffices(stored));
    } catch (reason) {
      KLOR.getLoggingService().getLogger().error(`The attributes of ${machine.recordId} can't be read: ${reason}`);
      return undefined;
    }
  }

  /** Whether somebody else has changed them meanwhile. */
  async areOutdated(): Promise<boolean> {
    const now = await inTurn(() => readAttributes(this.changes.machine)).catch(() => undefined);
    if (!now || !this.changes.isEmpty) return false;
    return JSON.stringify(now.payload.fields) !== JSON.stringify(this.sections);
  }

  change(attribute: Attribute, value: Attribute["defaultValue"]): Promise<void> {
    this.changes.add(attribute, value, this.sections);
    return this.changes.save();
  }
}

/** Undefined where the entry can't be read: what is measured today can be shown all the same. */
function pastOf(entry: Values): Past | undefined {
  try {
    return { day: longDate(entry["LastModifiedDate"]), sections: payloadOf(entry).fields };
  } catch {
    return undefined;
  }
}

/** The technician's day at a time of the org's, or today. */
export function longDate(time?: Values[string]): string {
  if (time === undefined) return DatetimeUtil.getCurrentDatetime("LL");
  return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(String(time)), "LL");
}
