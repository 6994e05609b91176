import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { heldRecords } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/held-edits";
import type { NodeType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { SaveOutcome } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { alert, decide } from "#modules/com.tarvonel.client.asterwell.ui.components/src/questions";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Container, define, type Panel } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { IBTree } from "../ibtree/ib-tree.ts";
import type { IBNode } from "../ibtree/node.ts";
import { isPlace } from "../ibtree/plant-tree.ts";
import { isOnDevice } from "../ibtree/tree-choice.ts";
import { nothingChosen } from "../recordInformation/record-information.ts";
import { saveOutOfSight, tellOfLoss, unsaved } from "../saving.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { type EditedRecord, saves, savesEnd, takeFromLastPage } from "./edited-record.ts";
import { Findings, headingOf, messagesOf, type Objections, type OkCallBack } from "./findings.ts";
import { RecordView } from "./record-view.ts";

export interface RecordOptions extends ScreenOptions {
  tree: IBTree;
  /** The panel around this page, whose title shows the record's name. */
  parentPanelContext: Pick<Panel, "setTitle">;
}

/**
 * The page of the record that is chosen in the tree. Every edit is saved at once. Fires "entitled" (kind of record) when the title
 * has changed; there is no kind if no record is chosen.
 */
export class RecordPage extends Container<RecordOptions> {
  readonly title = translate("GRLENS001_TAG141");
  readonly meta!: Metamodel;
  readonly tree!: IBTree;
  readonly parentPanelContext!: RecordOptions["parentPanelContext"];
  readonly #findings = Findings.create();
  readonly #views = new Map<NodeType, RecordView>();
  #node?: IBNode;
  #view?: RecordView;
  #record?: EditedRecord;
  /** Questions about records that the page no longer shows. */
  #questions: Promise<unknown> = Promise.resolve();

  override initialize(): void {
    super.initialize();
    this.add(this.#findings);
    this.#findings.on("confirm", (by?: OkCallBack) => this.#record && void this.#confirm(this.#record, by));
    this.#findings.on("cancel", () => void this.#cancel());
    this.tree.on("node_selected", (node: IBNode) => void this.showNode(node));
    this.tree.on("node_deleted", (id: string) => this.#drop(id));
    this.tree.on("reset", () => this.#reset());
    this.meta.bind("MODEL.UPDATE", this.#rebuild, this);
    saveOutOfSight(() => this.#saveTyped(), saves, this.__lifetime);
    for (const record of takeFromLastPage()) void this.#save(record, record.edited);
  }

  showNode(node: IBNode): Promise<void> {
    return this.#viewFor(node.nodeType).renderNode(node);
  }

  /** Called by the view for this kind of node. */
  async showInView(node: IBNode): Promise<void> {
    if (await this.#show(node)) return;
    const message = translateWords("{{name}} is not available on this device.", { name: node.text });
    application().showQuickMessage("error", message);
  }

  /** Returns false if the device doesn't have the record. */
  async #show(node: IBNode): Promise<boolean> {
    this.#node = node;
    const view = this.#viewFor(node.nodeType);
    const found = await view.read(node.recordId);
    if (this.#node !== node || view.isDestroyed) return true; // another record has been chosen meanwhile
    const isSame = this.#record !== undefined && currentIdOf(this.#record.id) === found?.id;
    if (isSame) view.__renew(found!.row);
    else this.#leave();
    const record = isSame ? this.#record : found;
    if (this.#view !== view) this.#view?.hide();
    this.#view = view;
    this.#record = record;
    view.setHidden(!record);
    const name = String(record?.stored["Name"] || node.text);
    this.#entitle(name, node.nodeType);
    if (!record) return false;
    view.showRecord(record);
    this.tree.updateRecordName(record.id, name);
    // the rules judge restored changes again, and a record that has changed since they objected to it
    if (record.findings || !record.isStored) await this.#save(record, record.edited);
    return true;
  }

  #entitle(name: string, kind?: NodeType): void {
    this.parentPanelContext.setTitle(name);
    this.fire("entitled", kind);
  }

  /** Reads the record again. */
  async refreshData(): Promise<void> {
    if (this.#node) await this.showNode(this.#node);
  }

  /** Called before the page closes. Resolves when the technician has seen the outcome of the last edit. */
  async __finish(): Promise<void> {
    this.#leave();
    await this.#questions;
  }

  async #saveTyped(): Promise<void> {
    this.#view?.takeEdits();
    if (this.#record) await savesEnd(this.#record.id);
  }

  #viewFor(nodeType: NodeType): RecordView {
    const known = this.#views.get(nodeType);
    if (known) return known;
    const view = RecordView.create({ nodeType, meta: this.meta });
    view.on("edit", (record: EditedRecord, names: string[]) => void this.#save(record, names));
    this.#views.set(nodeType, view);
    return this.add<RecordView>(view);
  }

  async #save(record: EditedRecord, names: string[]): Promise<void> {
    this.#tell(record, await record.save(names));
    if (!names.some((name) => isPlace(name) && !record.edited.includes(name))) return;
    if (record === this.#record) await this.refreshData(); // other fields may have changed with it, such as the topmost machine
    const shown = this.#record?.id === currentIdOf(record.id) ? this.#record : undefined;
    const moved = this.tree.installedBase.place(record.id, (shown ?? record).stored);
    if (moved === "elsewhere") await this.tree.readAnew(); // new records below it get the same place
    if (moved === "moved" && shown) await this.tree.selectTreeNode(record.id); // keeps it in sight
  }

  async #confirm(record: EditedRecord, by?: OkCallBack): Promise<void> {
    this.#tell(record, await record.confirm(by));
  }

  /** Shows the outcome of a save. If the page already shows another record, questions about this one are asked separately. */
  #tell(record: EditedRecord, { isSaved }: SaveOutcome): void {
    this.#showName(record);
    if (!isSaved && !record.findings) application().showQuickMessage("error", unsaved(record.name));
    if (record !== this.#record) return;
    if (record.findings) this.#view!.showErrorConfirmation(record.findings);
    else if (isSaved && this.#isDisputed) this.#settle();
  }

  /** Shows the record's name, which may have been stored even if the rules object to another field. */
  #showName(record: EditedRecord): void {
    const name = String(record.stored["Name"] ?? "");
    if (!name) return; // a record without a name keeps its label in the tree
    this.tree.updateRecordName(record.id, name);
    if (record === this.#record) this.#entitle(name, this.#view!.nodeType);
  }

  /** Whether the technician has to correct or confirm something in the record on the page. */
  get #isDisputed(): boolean {
    return !this.#findings.isHidden();
  }

  /** Called by the view, as is `endDispute`. Shows what the rules object to in its record. */
  __dispute(record: EditedRecord, findings: Objections): void {
    if (record !== this.#record) return; // another module's save may end after the technician has gone on
    this.#findings.__tell(findings);
    this.tree.updateRecordWithErrorStar(record.id, String(record.stored["Name"] ?? ""));
  }

  #settle(): void {
    this.#view?.hideErrorConfirmation();
    void this.refreshData(); // others may have changed the same fields, which wasn't shown until now
  }

  endDispute(): void {
    this.#findings.hide();
    this.tree.installedBase.markDisputed();
  }

  /**
   * Discards the changes that the rules object to. The tap on the button may also have left another field, so that field's save
   * is awaited first.
   */
  async #cancel(): Promise<void> {
    const record = this.#record!;
    await savesEnd(record.id);
    await record.giveUp();
    if (record !== this.#record) return;
    this.#view!.showRecord(record);
    this.#settle();
  }

  /** Called when a record has been deleted, so that there is nothing left to correct or confirm. */
  #drop(id: string): void {
    if (this.#record?.id !== id) return;
    void this.#record.giveUp();
    this.#view?.hideErrorConfirmation();
    this.#record = undefined;
  }

  /**
   * Takes the last edit, and makes sure that the technician is told if it can't be saved. A record that is about to come back to
   * the page brings the edit along, with the rules' objections to it.
   */
  #leave(comesBack = false): void {
    const record = this.#record;
    if (!record) return;
    this.#view!.takeEdits();
    const { __unusable: unusable, nodeType } = this.#view!;
    this.#view!.hideErrorConfirmation();
    this.#record = undefined;
    const settling = async () => {
      if (unusable.length > 0) await tellOfLoss(unusable, record.name);
      await savesEnd(record.id);
      if (!record.findings) return;
      if (!(await isOnDevice({ id: record.id, nodeType }))) await this.#tellOfRemoval(record);
      // the technician had hardly any time to see them on the page
      else if (!comesBack || record.isStored) await this.#askAbout(record);
    };
    this.#questions = Promise.all([this.#questions, settling()]);
  }

  /** After a sync has removed the record, there is nothing left to correct or confirm. */
  async #tellOfRemoval(record: EditedRecord): Promise<void> {
    const { name } = record;
    const reason = translateWords("{{name}} is not available on this device.", { name });
    const message = [unsaved(name, record.editedLabels), reason].join("\n");
    if (!record.isStored) await alert({ title: headingOf(true), message });
    await record.giveUp();
  }

  async #askAbout(record: EditedRecord): Promise<void> {
    const outcome = record.findings!;
    const isError = outcome.errors.length > 0;
    // valid edits have been stored, even if the rules object to other fields
    const isLost = isError && !record.isStored;
    const subject = isLost ? unsaved(record.name, record.editedLabels) : record.name;
    const question = { title: headingOf(isError), message: [subject, ...messagesOf(outcome)].join("\n") };
    if (isError) {
      await alert(question);
      return record.giveUp();
    }
    const [yes, no] = [translate("GRLENS001_TAG112"), translate("GRLENS001_TAG098")];
    // after Escape or the back key, the edit is kept, and comes back with the record
    const answer = await decide({ ...question, yes, no });
    if (answer === "yes") await this.#confirm(record);
    if (answer === "no") await record.giveUp();
  }

  #reset(comesBack = false): void {
    this.#leave(comesBack);
    this.#node = this.#view = undefined;
    for (const view of this.#views.values()) view.destroy();
    this.#views.clear();
    this.#entitle(nothingChosen());
  }

  /** Creates the fields again, since the office may have changed them. Waits until nobody is typing or choosing something. */
  async #rebuild(): Promise<void> {
    await this.tree.workEnds(() => this.element.querySelector(":focus:read-write") !== null);
    if (this.isDestroyed) return;
    const node = this.#node;
    this.#reset(node !== undefined);
    if (node) void this.#show(node); // the sync may also have removed the record, and then the tree clears the page
    await this.#saveHeld();
  }

  /**
   * Saves changes that were kept in the cache: after a power failure, the technician may never open that record again, and the
   * rules may have changed.
   */
  async #saveHeld(): Promise<void> {
    for (const id of await heldRecords()) {
      for (const nodeType of ["LOCATION", "SUBLOCATION", "IB"] as const) {
        const record = await this.#viewFor(nodeType).read(id);
        const isShown = record?.id === this.#record?.id; // the record on the page has already been saved
        if (record && !record.isStored && !isShown) await this.#save(record, record.edited);
      }
    }
  }

  override destroy(): void {
    this.meta.unbind("MODEL.UPDATE", this.#rebuild);
    super.destroy();
  }
}

define("com.tarvonel.client.asterwell.record.Record", "asterwell.record", RecordPage);
