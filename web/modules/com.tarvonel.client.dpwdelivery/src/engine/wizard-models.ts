/** The wizards of a record, in the form for menus and for the runner of steps. */
import { BaseObject } from "#lib/api";
import { escapeMarkup, KLOR, type PackageFields, packageField, setPackageField } from "#lib/utils";
import type {
  StepEntry,
  StepType,
  TappedStep,
  WizardEntry,
  WizardReply,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils";
import { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";

/** All wizards of one record. An engine keeps one of these, and refills it with each answer. */
export class WizardInfoModel extends BaseObject {
  recordId = "";
  record?: OfflineRecord;
  /** Documents that can be chosen when a step runs. */
  availableActions: object[] = [];
  #wizards: DPWDetailModel[] = [];

  constructor(private readonly engine: DeliveryEngineImpl) {
    super();
  }

  processData({ RecordId, Record, availableActions, DPWs }: WizardReply): void {
    this.recordId = RecordId;
    this.record = Record && OfflineRecord.of(Record); // pages of other modules may have a plain row
    this.availableActions = availableActions ?? [];
    this.#wizards = DPWs.map((entry) => DPWDetailModel.create(this, entry));
  }

  getWizards(): DPWDetailModel[] {
    return this.#wizards;
  }

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.engine;
  }
}

/** A group of steps. Its name and those of its steps are already escaped. */
export class DPWDetailModel extends BaseObject {
  readonly #actions: DPWActionModel[];

  constructor(
    private readonly root: WizardInfoModel,
    private readonly entry: WizardEntry,
  ) {
    super();
    escapeFields(entry.DPWDef, ["Name__c"]);
    this.#actions = entry.actions.map((step) => DPWActionModel.create(this, step));
  }

  getId(): string {
    return this.entry.DPWDef.Id;
  }

  getName(): string {
    return packageField(this.entry.DPWDef, "Name__c") ?? "";
  }

  getActions(): DPWActionModel[] {
    return this.#actions;
  }

  getRoot(): WizardInfoModel {
    return this.root;
  }
}

export class DPWActionModel extends BaseObject implements TappedStep {
  /** False if the record doesn't qualify for the step. */
  readonly enabled: boolean;
  readonly actionType: StepType;
  readonly customActionType?: string;
  readonly enableConfirmationDialog?: boolean;
  readonly modeOfExecution?: string;
  readonly handOver?: boolean;
  readonly confirmationMessage?: string | null;

  constructor(
    private readonly wizard: DPWDetailModel,
    private readonly entry: StepEntry,
  ) {
    super();
    const { actionDef } = entry;
    escapeFields(actionDef, ["Name__c", "Description__c", "Confirmation_Message__c"]);
    this.enabled = entry.Enabled !== false;
    this.actionType = packageField(actionDef, "Action_Type__c")!;
    this.customActionType = packageField(actionDef, "Custom_Action_Type__c");
    this.enableConfirmationDialog = packageField(actionDef, "Enable_Confirmation_Dialog__c");
    this.modeOfExecution = packageField(actionDef, "Mode_Of_Execution__c");
    this.handOver = packageField(actionDef, "Handover__c");
    this.confirmationMessage = packageField(actionDef, "Confirmation_Message__c");
  }

  getId(): string {
    return this.entry.actionDef.Id;
  }

  getName(): string {
    return packageField(this.entry.actionDef, "Name__c") ?? "";
  }

  /** The runner reads the step's process from this. */
  getData(): StepEntry {
    return this.entry;
  }

  getRoot(): WizardInfoModel {
    return this.wizard.getRoot();
  }
}

type TextField = {
  [Name in keyof PackageFields]: PackageFields[Name] extends string | null ? Name : never;
}[keyof PackageFields];

/** Escapes the texts in the answer itself, so that everybody who reads it gets the same ones. */
function escapeFields(definition: object, names: TextField[]): void {
  for (const name of names) {
    const text = packageField(definition, name);
    if (text) setPackageField(definition, name, escapeMarkup(text));
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpwdelivery.engine");
engine.Class("WizardInfoModel", WizardInfoModel);
engine.Class("DPWDetailModel", DPWDetailModel);
engine.Class("DPWActionModel", DPWActionModel);
