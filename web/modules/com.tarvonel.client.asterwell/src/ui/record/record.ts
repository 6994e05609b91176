import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import type { NodeType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { SaveOutcome } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { alert, decide } from "#modules/com.tarvonel.client.asterwell.ui.components/src/questions";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Container, define } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { IBTree } from "../ibtree/ib-tree.ts";
import type { IBNode } from "../ibtree/node.ts";
import { isPlace } from "../ibtree/plant-tree.ts";
import type { RecordInformation } from "../recordInformation/record-information.ts";
import { saveOutOfSight, tellOfLoss, unsaved } from "../saving.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { type EditedRecord, saves, savesEnd, takeFromLastPage } from "./edited-record.ts";
import { Findings, headingOf, messagesOf } from "./findings.ts";
import { heldRecords } from "./held-edits.ts";
import { RecordView } from "./record-view.ts";

export interface RecordOptions extends ScreenOptions {
  tree: IBTree;
  /** Its title names the record. */
  information: RecordInformation;
}

/** The record of what is chosen in the tree. Every edit is saved at once. */
export class Record extends Container<RecordOptions> {
  readonly title = translate("GRLENS001_TAG141");
  readonly meta!: Metamodel;
  readonly tree!: IBTree;
  readonly information!: RecordInformation;
  readonly #findings = Findings.create();
  readonly #views = new Map<NodeType, RecordView>();
  #node?: IBNode;
  #view?: RecordView;
  #record?: EditedRecord;
  /** About records that have left the screen. */
  #questions: Promise<unknown> = Promise.resolve();

  protected override initialize(): void {
    super.initialize();
    this.add(this.#findings);
    this.#findings.on("confirm", () => this.#record && void this.#confirm(this.#record));
    this.#findings.on("cancel", () => void this.#cancel());
    this.tree.on("node_selected", (node: IBNode) => void this.showNode(node));
    this.tree.on("node_deleted", (id: string) => this.#drop(id));
    this.tree.on("reset", () => this.#reset());
    this.meta.bind("MODEL.UPDATE", this.#rebuild, this);
    saveOutOfSight(() => this.#saveTyped(), saves, this.lifetime);
    for (const record of takeFromLastPage()) void this.#save(record, record.edited);
  }

  async showNode(node: IBNode): Promise<void> {
    if (await this.#show(node)) return;
    const message = translateWords("{{name}} is not available on this device.", { name: node.text });
    application().showQuickMessage("error", message);
  }

  /** False when the device doesn't have the record. */
  async #show(node: IBNode): Promise<boolean> {
    this.#node = node;
    const view = this.#viewFor(node.nodeType);
    const found = await view.read(node.recordId);
    if (this.#node !== node || view.isDestroyed) return true; // another one is on its way
    const isSame = this.#record !== undefined && currentIdOf(this.#record.id) === found?.id;
    if (isSame && (this.#isDisputed || !this.#record!.isStored)) return true; // something here waits for the technician
    if (isSame) view.renew(found!.row);
    else this.#leave();
    const record = isSame ? this.#record : found;
    if (this.#view !== view) this.#view?.hide();
    this.#view = view;
    this.#record = record;
    view.setHidden(!record);
    const name = String(record?.stored["Name"] || node.text);
    this.information.showName(name, node.nodeType);
    if (!record) return false;
    view.showRecord(record);
    this.tree.installedBase.rename(record.id, name);
    if (!record.isStored) await this.#save(record, record.edited); // the technician sees again what was held
    return true;
  }

  /** Reads the record anew. */
  async refreshData(): Promise<void> {
    if (this.#node) await this.showNode(this.#node);
  }

  /** Ends when the technician has heard what became of the last edit: the page is about to go. */
  async finish(): Promise<void> {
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
    if (record === this.#record) await this.refreshData(); // other fields have followed, such as the topmost machine
    const shown = this.#record?.id === currentIdOf(record.id) ? this.#record : undefined;
    const moved = this.tree.installedBase.place(record.id, (shown ?? record).stored);
    if (moved === "elsewhere") await this.tree.readAnew(); // what is added to it goes to that place, too
    if (moved === "moved" && shown) await this.tree.selectTreeNode(record.id); // it stays in sight
  }

  async #confirm(record: EditedRecord): Promise<void> {
    this.#tell(record, await record.confirm());
  }

  /** A record that has left the screen asks by itself. */
  #tell(record: EditedRecord, { isSaved }: SaveOutcome): void {
    this.#showName(record);
    if (!isSaved && !record.findings) application().showQuickMessage("error", unsaved(record.name));
    if (record !== this.#record) return;
    if (record.findings) this.#dispute(record, record.findings);
    else if (isSaved && this.#isDisputed) this.#settle();
  }

  /** The name may be stored although the rules object to something else. */
  #showName(record: EditedRecord): void {
    const name = String(record.stored["Name"] ?? "");
    if (!name) return; // it keeps the one by which it is known
    this.tree.installedBase.rename(record.id, name);
    if (record === this.#record) this.information.showName(name, this.#view!.nodeType);
  }

  /** Whether the record on the page waits for a correction, or for the technician's word. */
  get #isDisputed(): boolean {
    return !this.#findings.isHidden();
  }

  #dispute({ id }: EditedRecord, findings: SaveOutcome): void {
    this.#findings.tell(findings);
    this.tree.installedBase.markDisputed(id);
  }

  #settle(): void {
    this.#endDispute();
    void this.refreshData(); // what others have changed waited for this
  }

  #endDispute(): void {
    this.#findings.hide();
    this.tree.installedBase.markDisputed();
  }

  /** Takes back what the rules object to; other fields may have been left by this very tap. */
  async #cancel(): Promise<void> {
    const record = this.#record!;
    await savesEnd(record.id);
    await record.giveUp();
    if (record !== this.#record) return;
    this.#view!.showRecord(record);
    this.#settle();
  }

  /** Nothing is left to correct or to confirm in a deleted record. */
  #drop(id: string): void {
    if (this.#record?.id !== id) return;
    void this.#record.giveUp();
    this.#endDispute();
    this.#record = undefined;
  }

  /** Saves what stands in a field that nobody has left yet. No edit goes without a word. */
  #leave(): void {
    const record = this.#record;
    if (!record) return;
    this.#view!.takeEdits();
    const { unusable } = this.#view!;
    this.#endDispute();
    this.#record = undefined;
    this.#questions = Promise.all([this.#questions, this.#settleLeft(record, unusable)]);
  }

  async #settleLeft(record: EditedRecord, unusable: string[]): Promise<void> {
    if (unusable.length > 0) await tellOfLoss(unusable, record.name);
    await savesEnd(record.id);
    if (record.findings) await this.#askAbout(record); // they were seen for a moment at best
  }

  async #askAbout(record: EditedRecord): Promise<void> {
    const outcome = record.findings!;
    const isError = outcome.errors.length > 0;
    // a right edit is stored, whatever the record lacks besides
    const isLost = isError && !record.isStored;
    const subject = isLost ? unsaved(record.name, record.editedLabels) : record.name;
    const question = { title: headingOf(isError), message: [subject, ...messagesOf(outcome)].join("\n") };
    if (isError) {
      await alert(question);
      return record.giveUp();
    }
    const [yes, no] = [translate("GRLENS001_TAG112"), translate("GRLENS001_TAG098")];
    const answer = await decide({ ...question, yes, no }); // after the back key, the edit comes back with the record
    if (answer === "yes") await this.#confirm(record);
    if (answer === "no") await record.giveUp();
  }

  #reset(): void {
    this.#leave();
    this.#node = this.#view = undefined;
    for (const view of this.#views.values()) view.destroy();
    this.#views.clear();
    this.information.showName();
  }

  /** The office may show other fields from now on. That takes no field away in which somebody types or chooses. */
  async #rebuild(): Promise<void> {
    await this.tree.workEnds(() => this.element.querySelector(":focus:read-write") !== null);
    if (this.isDestroyed) return;
    const node = this.#node;
    this.#reset();
    if (node) void this.#show(node); // the sync may have taken the record away, and then the tree leaves it, too
    await this.#saveHeld();
  }

  /** Saves what was held when the power went, since nobody may ever open that record again, or what the rules allow by now. */
  async #saveHeld(): Promise<void> {
    for (const id of await heldRecords()) {
      for (const nodeType of ["LOCATION", "SUBLOCATION", "IB"] as const) {
        const record = await this.#viewFor(nodeType).read(id);
        const isShown = record?.id === this.#record?.id; // and so saved already
        if (record && !record.isStored && !isShown) await this.#save(record, record.edited);
      }
    }
  }

  override destroy(): void {
    this.meta.unbind("MODEL.UPDATE", this.#rebuild);
    super.destroy();
  }
}

define("com.tarvonel.client.asterwell.record.Record", "asterwell.record", Record);
