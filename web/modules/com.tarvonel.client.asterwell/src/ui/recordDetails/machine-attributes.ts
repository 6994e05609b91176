import { DatetimeUtil } from "#lib/datetimeutils";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { officeMistake } from "#toolkit/core/office-mistakes";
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

/**
 * A machine's attributes, with the values of an earlier day. The object keeps belonging to its machine when the screen shows
 * another one.
 */
export class MachineAttributes {
  readonly sections: Section[];
  readonly previous?: Past;
  /** Whether the machine has its own attributes, not just a template. */
  readonly isStored: boolean;
  readonly changes: AttributeChanges;

  private constructor(
    machine: IBNode,
    { payload, history }: StoredAttributes,
    /** Whether only the office may change them. */
    readonly isFixed: boolean,
  ) {
    this.changes = new AttributeChanges(machine);
    this.sections = payload.fields;
    this.isStored = history !== undefined;
    const [, previous] = latestFirst(history ?? []);
    this.previous = previous && pastOf(previous);
  }

  /** If there are none to show, says why: the machine has no attributes, or they can't be read. */
  static async of(machine: IBNode): Promise<MachineAttributes | string> {
    try {
      const stored = await inTurn(() => readAttributes(machine));
      if (!stored) return translate("GRLENS001_TAG147");
      return new MachineAttributes(machine, stored, await areOffices(stored));
    } catch (reason) {
      return officeMistake("part", `${machine.text}: ${translate("GRLENS001_TAG148")}`, reason);
    }
  }

  /** Whether the stored values have been changed by somebody else. */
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

/** Undefined if the entry can't be read, since the current values can still be shown. */
function pastOf(entry: Values): Past | undefined {
  try {
    return { day: longDate(entry["LastModifiedDate"]), sections: payloadOf(entry).fields };
  } catch {
    return undefined;
  }
}

/** The technician's date at the given time of the org, or today's date. */
export function longDate(time?: Values[string]): string {
  if (time === undefined) return DatetimeUtil.getCurrentDatetime("LL");
  return DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(String(time)), "LL");
}
