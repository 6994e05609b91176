import { payloadColumn } from "#modules/com.tarvonel.client.asterwell.offline.model/src/attribute-payload";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { merge } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import type { IBNode } from "../ibtree/node.ts";
import { RunningSaves } from "../running-saves.ts";
import { type Attribute, inTurn, readAttributes, type Section, type StoredAttributes } from "./stored-attributes.ts";

/**
 * A changed value and the attribute that it belongs to. Several sections may have a "Temperature", and one section may have
 * more than one.
 */
interface Change {
  section?: string;
  label: string;
  position: number;
  isOnlyOne: boolean;
  /** The value that the technician has typed over. */
  before?: Attribute["defaultValue"];
  value: Attribute["defaultValue"];
}

/** The running saves of all machines. */
export const attributeSaves = new RunningSaves<AttributeChanges>("explorer.unsaved-attributes");

/** The technician's changes to a machine's attributes, until they are stored. */
export class AttributeChanges {
  constructor(
    readonly machine: IBNode,
    private readonly changes: Change[] = [],
  ) {}

  /** Changes that an earlier page had no time to save. */
  static fromLastPage(): AttributeChanges[] {
    const left = attributeSaves.takeFromLastPage<{ machine: IBNode; changes: Change[] }>();
    return left.map(({ machine, changes }) => new AttributeChanges(machine, changes));
  }

  toJSON(): object {
    return { machine: { ...this.machine, id: currentIdOf(this.machine.id), children: [] }, changes: this.changes };
  }

  get isEmpty(): boolean {
    return this.changes.length === 0;
  }

  /** Changes the value of an attribute on the screen. */
  add(attribute: Attribute, value: Attribute["defaultValue"], sections: readonly Section[]): void {
    const { label } = attribute;
    const section = sections.find(({ technicalAttributes }) => technicalAttributes.includes(attribute))!.title;
    const position = namesakes(label, sections, section).indexOf(attribute);
    const isOnlyOne = namesakes(label, sections).length === 1;
    const before = attribute.defaultValue ?? "";
    attribute.defaultValue = value;
    this.changes.push({ section, label, position, isOnlyOne, before, value });
  }

  save(): Promise<void> {
    const save = this.store();
    attributeSaves.add(this, save);
    return save;
  }

  /**
   * Applies the changes to the values that are stored now, since a sync may have changed those. If the machine has no
   * attributes of its own yet, it gets the template's, even without any change. If somebody else has changed the same values,
   * the technician is asked.
   */
  store(): Promise<void> {
    return inTurn(async () => {
      const stored = await readAttributes(this.machine);
      if (!stored) throw new Error("They can't be read");
      const { row, payload, history: histroryData } = stored;
      const changes = [...this.changes];
      if (histroryData && changes.length === 0) return;
      const column = payloadColumn(row);
      const shown = shownBefore(changes, payload);
      const lost = changes.filter((change) => !apply(change, payload));
      const data = { ...row, [column]: JSON.stringify(payload) };
      const edit = { base: { [column]: shown }, mine: { [column]: data[column] } };
      const isDisputed = column in merge([edit], { [column]: row[column] }, { [column]: "measured" }).disputed;
      const asRead = isDisputed ? { ...row, [column]: shown, LastModifiedDate: "" } : undefined;
      const selectedIBNode = this.machine;
      await (histroryData
        ? ask("ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB", { data, asRead, histroryData, selectedIBNode })
        : ask("ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB", { data, selectedIBNode }));
      this.changes.splice(0, changes.length);
      if (lost.length > 0) throw new Error(`The office has taken away ${lost.map(({ label }) => label)}`);
    });
  }
}

/** The stored values, but in place of those that the technician has changed, the ones that were on the screen. */
function shownBefore(changes: readonly Change[], payload: StoredAttributes["payload"]): string {
  const shown = structuredClone(payload);
  for (const { before, ...change } of changes.toReversed()) {
    if (before !== undefined) apply({ ...change, value: before }, shown);
  }
  return JSON.stringify(shown);
}

/** Returns false if the office has removed the attribute. If it has only been moved, it is still found. */
function apply(
  { section, label, position, isOnlyOne, value }: Change,
  { fields }: StoredAttributes["payload"],
): boolean {
  const attribute =
    namesakes(label, fields, section)[position] ?? (isOnlyOne ? namesakes(label, fields)[0] : undefined);
  if (attribute) attribute.defaultValue = value;
  return attribute !== undefined;
}

/** The attributes with this label, in one section or in all. */
function namesakes(label: string, sections: readonly Section[], title?: string): Attribute[] {
  return sections
    .filter((section) => title === undefined || section.title === title)
    .flatMap(({ technicalAttributes }) => technicalAttributes.filter((attribute) => attribute.label === label));
}
