import { escapeMarkup, KLOR, packageField, packageName, unwrapByName } from "#lib/utils";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { combine, dayIn, placesIn } from "#modules/com.tarvonel.client.runtime/src/jsee";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { type Comparison, comparisonFor } from "./comparison.ts";
import { shown, withSafeMarkup } from "./rule-message.ts";
import { type FieldTypes, fixedNameOf, type RecordTypeNames } from "./rules.ts";

/** A rule of one section, prepared once for all its records. */
export class RuleCheck {
  /** "Error" or a kind of warning. If it is empty, the rule reports nothing. */
  readonly messageType: string;
  readonly #types?: Readonly<Record<string, string>>;
  readonly #recordTypes: RecordTypeNames[string];
  readonly #comparisons: Comparison[];
  readonly #expression: string;
  readonly #section: string;
  readonly #message: string;
  /** Says that the logic names a condition which the rule lacks. That one counts as unmet, so the rule's own message may be false. */
  readonly #flaw?: string;

  constructor(
    readonly rule: RuleEntry,
    section: string | undefined,
    fields: FieldTypes,
    recordTypes: RecordTypeNames,
  ) {
    const { bizRule, bizRuleDetails: conditions } = rule.ruleInfo;
    const objectName = packageField(bizRule, "Source_Object_Name__c") ?? "";
    this.messageType = packageField(bizRule, "Message_Type__c") ?? "";
    this.#types = fields[objectName];
    this.#recordTypes = recordTypes[objectName];
    this.#comparisons = conditions.map((condition) => comparisonFor(condition, this.#types ?? {}));
    this.#expression = packageField(bizRule, "Advance_Expression__c")?.trim() ?? "";
    this.#section = section ? withSafeMarkup(`${section}: `) : "";
    this.#message = withSafeMarkup(rule.message ?? "");
    const missing = placesIn(this.#expression).find((place) => !conditions[place - 1]);
    if (missing === undefined) return;
    this.#flaw = `There is no condition ${missing}`;
    officeMistake("rule", this.#message, this.#flaw); // the office has to hear of it even if the rule never objects
  }

  /**
   * What the rule says to a record that breaks it. If the rule can't be checked, it objects as well, so that no mistake gets
   * through, and says that the office has to change it.
   */
  objectionTo(record: TransactionRecord): string | undefined {
    const texts = this.#comparisons.map(({ text }) => text);
    const mistake = (reason: unknown) => {
      const details = `${this.#expression || "all"} of ${texts.join(", ")}: ${reason}`;
      return officeMistake("rule", this.#nameFor(record), details);
    };
    try {
      if (!this.#isBrokenBy(record, texts)) return undefined;
    } catch (error) {
      return this.#section + mistake(error);
    }
    return this.#section + (this.#flaw ? mistake(this.#flaw) : this.#messageFor(record));
  }

  /** If the result depends on a hidden field, the rule counts as kept, since the technician couldn't correct that field. */
  #isBrokenBy(record: TransactionRecord, texts: string[]): boolean {
    const fields = this.#comparisons.flatMap((comparison) => comparison.fields);
    const values = Object.fromEntries(fields.map((field) => [field, this.#valueIn(record, field)]));
    const results = KLOR.executeExpressions(texts, values).map((result) => result === true);
    const isHidden = this.#comparisons.map((comparison) =>
      comparison.fields.some((field) => this.#isHidden(record, field)),
    );
    return [true, false].every((guess) => this.#join(results.map((result, at) => (isHidden[at] ? guess : result))));
  }

  /** The message alone might be false. The office finds the rule by its name, which the explorer's rules don't have. */
  #nameFor(record: TransactionRecord): string {
    const { Name } = this.rule.ruleInfo.bizRule as { Name?: string | null };
    return [this.#messageFor(record), Name && `(${escapeMarkup(Name)})`].filter(Boolean).join(" ");
  }

  /** The message, with the record's values in place of fields such as "{{Scheduled Date Time}}". */
  #messageFor(record: TransactionRecord): string {
    return this.#message.replace(/{{(.*?)}}/gs, (_, label: string) => {
      if (!this.#types) return "{error}";
      const name = label.replace(/\s/g, "_");
      const names = [packageName(`${name}__c`), name, `${name}__c`]; // the last one is a field of the office's own
      const field = names.find((each) => Object.hasOwn(record, each)) ?? name;
      return escapeMarkup(shown(this.#valueIn(record, field), this.#types[field]));
    });
  }

  #join(results: boolean[]): boolean {
    return this.#expression && results.length > 0 ? combine(this.#expression, results) : results.every(Boolean);
  }

  #isHidden(record: TransactionRecord, field: string): boolean {
    return this.#types !== undefined && !(field in this.#types) && !Object.hasOwn(record, field);
  }

  /** Returns null for every empty value, however it is stored. */
  #valueIn(record: TransactionRecord, field: string): unknown {
    const value = unwrapByName(record[field]);
    if (value === "" || value === undefined) return null;
    if (field === "RecordTypeId") return fixedNameOf(value, this.#recordTypes);
    return this.#types?.[field] === "date" ? dayIn(value) : value;
  }
}
