/** What checklist pages have instead of fields: questions, and the list of a record's checklists. */
import { KLOR } from "#lib/utils";
import type { Choice, LayoutField } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { type DPXPageModelBinding, DPXPageModelTextBinding } from "../fields/binding.ts";
import { DPXPageField } from "../fields/page-field.ts";
import type { Question } from "./questions.ts";

/** It belongs to no object, so only the layout says whether it can or must be answered. */
class ChecklistField extends DPXPageField {
  override isDisplayOnly = this.readOnly;

  override get readOnly(): boolean {
    return this.owner.isDisplayOnly || Boolean(this.layout("Readonly__c"));
  }

  override get required(): boolean {
    return Boolean(this.layout("Required__c"));
  }

  override get row(): number {
    return this.sequence;
  }

  override get column(): number {
    return 1;
  }
}

export class DPXPageQuestionField extends ChecklistField {
  override get fieldName(): string {
    return this.info?.name ?? "";
  }

  override get datatype(): string {
    return "question";
  }

  /** In lower case, such as "number" or "multi-select picklist". */
  getQuestionType(): string {
    return (this.info as Question | undefined)?.questionType ?? "";
  }

  isFieldRequired(): boolean {
    return this.required;
  }

  /** The answers to choose from. */
  override getPicklistValues(): Choice[] {
    return this.choices();
  }
}

export class DPXPageListField extends ChecklistField {
  override get fieldName(): string {
    return (this._data as LayoutField).fieldDetail.Id ?? "";
  }

  override get fieldLabel(): string {
    return "";
  }

  override get datatype(): string {
    return "list";
  }

  override isFieldAccessible(): boolean {
    return true;
  }

  protected override makeBinding(): DPXPageModelBinding {
    return new DPXPageModelTextBinding(this.owner.root.getDataModel(), this.fieldName);
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageQuestionField", DPXPageQuestionField);
engine.Class("DPXPageListField", DPXPageListField);
