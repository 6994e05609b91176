import { escapeMarkup, KLOR, packageField, packageName, unwrapByName } from "#lib/utils";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { combine, dayIn } from "#modules/com.tarvonel.client.runtime/src/jsee";
import { type Comparison, comparisonFor } from "./comparison.ts";
import { shown, withSafeMarkup } from "./rule-message.ts";
import { type FieldTypes, fixedNameOf, type RecordTypeNames, type RuleEntry } from "./rules.ts";

/** A rule of one section, prepared once for all its records. */
export class RuleCheck {
  /** "Error" or a kind of warning. If it is empty, the rule reports nothing. */
  readonly messageType: string;
  readonly #types?: Readonly<Record<string, string>>;
  readonly #recordTypes: RecordTypeNames[string];
  readonly #comparisons: Comparison[];
  readonly #expression: string;
  readonly #message: string;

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
    this.#message = withSafeMarkup((section ? `${section}: ` : "") + (rule.message ?? ""));
  }

  /**
   * Whether a record breaks the rule. If the check fails, the rule counts as broken, so that no mistake gets through. But if
   * the result depends on a hidden field, it counts as kept, since the technician couldn't correct that field.
   */
  isBrokenBy(record: TransactionRecord): boolean {
    const texts = this.#comparisons.map(({ text }) => text);
    try {
      const fields = this.#comparisons.flatMap((comparison) => comparison.fields);
      const values = Object.fromEntries(fields.map((field) => [field, this.#valueIn(record, field)]));
      const results = KLOR.executeExpressions(texts, values).map((result) => result === true);
      const isHidden = this.#comparisons.map((comparison) =>
        comparison.fields.some((field) => this.#isHidden(record, field)),
      );
      return [true, false].every((guess) => this.#join(results.map((result, at) => (isHidden[at] ? guess : result))));
    } catch (error) {
      const logger = KLOR.getLoggingService().getLogger("KLOR-businessrules");
      logger.error(`A rule can't be checked: ${this.#expression || "all"} of ${texts.join(", ")}: ${error}`);
      return true;
    }
  }

  /** The message, with the record's values in place of fields such as "{{Scheduled Date Time}}". */
  messageFor(record: TransactionRecord): string {
    return this.#message.replace(/{{(.*?)}}/gs, (_, label: string) => {
      if (!this.#types) return "{error}";
      const name = label.replace(/\s/g, "_");
      const ownField = packageName(`${name}__c`);
      const field = !Object.hasOwn(record, ownField) && Object.hasOwn(record, name) ? name : ownField;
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
