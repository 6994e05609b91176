import { setTimeout as wait } from "node:timers/promises";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { mayDelete } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  currentIdOf,
  getOpenRecordRemoteIds,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import type { Texts } from "#modules/com.tarvonel.client.sync/src/testing/last-typed";
import type { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import type { Org } from "#org/org";
import type { PageSave } from "../commands/save-target-record.ts";
import { unsavedInputOf } from "../engine/unsaved-input.ts";
import { storedValue } from "../engine/values.ts";
import type { DPXPageAction } from "../engine.ts";
import type { FieldEditor } from "./field-editor.ts";
import type { OpenPage } from "./open-page.ts";
import { change, type Form, PageInHand, SOMETHING, type Wanted } from "./page-in-hand.ts";
import { isRequired, RandomInput } from "./random-input.ts";
import { lostOf, storedOf, surplusOf } from "./save-check.ts";
import { type StoredRecord, StoredRecords, textOf, withAnswers } from "./stored-records.ts";
import { Technician } from "./technician.ts";

interface Process {
  id: string;
  sfProcessId: string;
  type: string;
  /** The object whose records the process opens or makes. */
  object: string;
}

const ORDER = "ZAVAZ__Service_Order__c";
const LINE = "ZAVAZ__Service_Order_Line__c";

/** Fields that others change, too. */
const SHARED: [object: string, field: string][] = [
  [ORDER, "ZAVAZ__City__c"],
  [ORDER, "ZAVAZ__Problem_Description__c"],
  [ORDER, "ZAVAZ__Zip__c"],
  [LINE, "ZAVAZ__Work_Description__c"],
  ["Account", "Phone"],
  ["Contact", "Title"],
];

const CONFIRMED = { confirmed: true, fieldValidatioConfirmed: true };

/** Checklists are saved half answered, or submitted. */
const CHECKLIST_SAVES: PageSave["additionalInfo"][] = [
  { eventType: "checklist quick save", toModelOnly: true },
  { eventType: "saveNoValidation", toModelOnly: true },
  { eventType: "submit" },
];

/** Statements that a busy device may refuse: of all records, or only of the lines of an order. */
const REFUSED = ["INSERT INTO", `INSERT INTO \`${LINE}`, "UPDATE OR REPLACE", "DELETE FROM", "ClientSyncLog", "SELECT"];

/** The tables that are empty when nothing waits for the org any more. */
const LOGS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncConflict", "ClientWriteIntent"];

/** What all technicians of a day share. */
export interface Surroundings {
  org: Org;
  office: Office;
  book: DayBook;
}

export interface Person {
  seed: number;
  username?: string;
  device?: string;
}

/** A technician who works on everything that can be edited, while syncs run, others change the same, and the power fails. */
export class RandomWork {
  readonly #input: RandomInput;
  readonly objects: string[];
  #pages: PageInHand[] = [];
  #opened = 0;
  /** The process that was opened last. */
  #last?: string;
  #sync?: Promise<unknown>;
  /** What the technician does besides working on pages. */
  besides?: () => Promise<unknown>;

  private constructor(
    private readonly around: Surroundings,
    readonly technician: Technician,
    private readonly chance: Chance,
  ) {
    this.#input = new RandomInput(chance);
    const objects = this.#readProcesses().map(({ object }) => object);
    this.objects = [...new Set([...objects, LINE, "ZAVAZ__Checklist__c"])];
  }

  static async start(around: Surroundings, { seed, username, device }: Person): Promise<RandomWork> {
    const work = new RandomWork(around, await Technician.start(around.org, username, device), new Chance(seed));
    if (work.chance.happens(0.5)) await work.#sendAtOnce();
    return work;
  }

  get answers(): Record<string, unknown> {
    return this.technician.device.answers;
  }

  stop(): Promise<void> {
    return this.technician.stop();
  }

  /** Read each time, since the office may take processes away and bring them back. */
  #readProcesses(): Process[] {
    return this.technician.device.read<Process>(
      `SELECT process_unique_id AS id, process_id AS sfProcessId, process_type AS type, object_name AS object
       FROM SFProcess JOIN SFProcessComponent USING (process_id) WHERE component_type = CASE process_type
       WHEN 'STANDALONE EDIT' THEN 'TARGET' WHEN 'STANDALONE CREATE' THEN 'TARGET' WHEN 'SOURCE TO TARGET CHILD' THEN 'TARGET'
       WHEN 'SOURCE TO TARGET ALL' THEN 'SOURCE' WHEN 'CHECKLIST' THEN 'SOURCE' END`,
    );
  }

  /** Does one thing. If the power goes meanwhile, it may fail. */
  async step(): Promise<void> {
    const { device } = this.technician;
    if (device.requestsLeft <= 0) return this.#restart();
    if (this.chance.happens(0.01)) device.requestsLeft = Math.floor(this.chance.next() * 200);
    if (this.#sync && this.chance.happens(0.3)) await wait(this.chance.next() * 20);
    let isDone = false;
    const work = this.#work()
      .catch((error) => {
        if (device.requestsLeft > 0) throw error;
      })
      .finally(() => {
        isDone = true;
      });
    await Promise.race([work, this.#wentDark(() => isDone)]);
    if (device.requestsLeft <= 0) return;
    // until the next sync people may still do something for what they have given up
    this.#forgetGivenUp();
  }

  /** Ends some seconds after the power has gone: work that waited for the org at that moment never ends by itself. */
  async #wentDark(isOver: () => boolean): Promise<void> {
    for (let seconds = 0; seconds < 10 && !isOver(); await wait(1000)) {
      seconds = this.technician.device.requestsLeft > 0 ? 0 : seconds + 1;
    }
  }

  async #work(): Promise<void> {
    if (this.besides && this.chance.happens(0.1)) return void (await this.besides());
    const choice = this.chance.next();
    if (choice < 0.02) return this.#beginSync();
    if (choice < 0.025) return this.#decide();
    if (choice < 0.05) return this.#workAtOffice();
    if (this.#pages.length === 0 || (this.#pages.length < 3 && choice < 0.1)) return this.#open();
    const hand = this.chance.one(this.#pages);
    if (choice < 0.5) await this.#fillIn(hand.process, hand.header);
    else if (choice < 0.7) await this.#workOnLines(hand);
    else if (choice < 0.72) await this.#press(hand);
    else if (choice < 0.75) await this.#loseAndResume(hand);
    else if (choice < 0.9) await this.#save(hand);
    else await this.#leave(hand);
  }

  /** Closes everything that is open. */
  async endWork(): Promise<void> {
    if (this.technician.device.requestsLeft !== Number.POSITIVE_INFINITY) await this.#restart();
    while (this.#pages.length > 0) await this.#leave(this.#pages[0]!);
    await this.#sync;
  }

  /** Answers whether something still waits. */
  async sendAll(): Promise<boolean> {
    this.#decide(true);
    if (!(await this.technician.sync())) this.#report(["The last sync fails"]);
    await this.technician.device.comeToRest();
    this.#noteWaiting();
    return LOGS.some((table) => this.technician.device.read(`SELECT * FROM ${table}`).length > 0);
  }

  /** Checks that the device has what the org has. */
  check(org: ReadonlyMap<string, Texts>): void {
    const outOfSight = new Set([...this.around.book.outOfSight].map(this.nameOf));
    this.#report([
      ...[...this.#read()].flatMap(([name, row]) => {
        const record = org.get(name);
        const owners = [row.Id, row[ORDER], row["ZAVAZ__What_Id__c"], row["ZAVAZ__WhatId__c"]];
        if (owners.some((id) => outOfSight.has(this.#textOf(id)))) return [];
        if (!record) return `${name} is on the device only`;
        return Object.keys(record)
          .filter((field) => record[field] !== this.#textOf(row[field]) && !isShortened(record[field], row[field]))
          .map((field) => `${name} ${field}: "${row[field]}" is here, "${record[field]}" at the org`);
      }),
      ...LOGS.filter((table) => this.technician.device.read(`SELECT * FROM ${table}`).length > 0).map(
        (table) => `${table} is not empty`,
      ),
    ]);
  }

  /** All records, by their names. */
  async readOrg(): Promise<Map<string, Texts>> {
    const { device } = this.technician;
    const records = new Map<string, Texts>();
    for (const object of this.objects) {
      const columns = device
        .read<{ name: string }>(`SELECT name FROM pragma_table_info('${object}')`)
        .map(({ name }) => name);
      for (const record of await this.technician.askOrg(`SELECT ${columns} FROM ${object}`)) {
        const leaked = Object.keys(record).filter((field) => /^\w{3}_local_/.test(String(record[field])));
        this.#report(leaked.map((field) => `${record["Id"]} ${field}: the org doesn't know ${record[field]}`));
        const texts = Object.entries(withAnswers(record as StoredRecord)).map(([field, value]) => [
          field,
          this.#textOf(value),
        ]);
        records.set(this.nameOf(String(record["Id"])), Object.fromEntries(texts));
      }
    }
    return records;
  }

  /** Decides about changes that the org has refused, since somebody else has changed the same. */
  #decide(isLast = false): void {
    const { device } = this.technician;
    const stored = this.#read();
    const { waiting } = stored;
    for (const conflict of device.read<Row<"ClientSyncConflict">>("SELECT * FROM ClientSyncConflict")) {
      const { Id, operation, error_type, error_message } = conflict;
      const name = this.nameOf(Id);
      const values = withAnswers({ Id, ...waiting.get(name)?.values });
      // what is gone can't be brought back, and what the org wants to keep can't be deleted
      const isLost = operation === "delete" || (operation === "update" && !stored.has(name));
      const isGivenUp = isLast || isLost || this.chance.happens(0.5);
      if (operation === "delete") {
        this.around.book.known.add(name);
        this.around.book.typed.forgetRecord(name); // it comes back as the org has it
      }
      this.note(
        `${isGivenUp ? "Gives up" : "Keeps"} ${name} ${operation} ${error_type} ${error_message}: ${Object.keys(values)}`,
      );
      if (isGivenUp) {
        this.around.book.typed.forget(name, Object.keys(values));
        if (this.around.book.outOfSight.has(Id)) this.#forgetFiles(Id); // the order leaves the device with them
      } else {
        for (const [field, value] of Object.entries(values)) {
          this.around.book.typed.keep(name, field, this.#textOf(value));
        }
      }
      const givingUp = operation === "insert" ? "CLIENT_DELETE" : "SERVER_OVERRIDE";
      const decision = isGivenUp ? givingUp : "CLIENT_OVERRIDE";
      device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}' WHERE Id = '${Id}'`);
    }
    this.#forgetGivenUp();
  }

  /** What somebody has deleted at the org takes new lines along, too, when the technician lets it go. */
  #forgetGivenUp(): void {
    const givenUp = `SELECT Id FROM ClientSyncConflict WHERE override_flag = 'CLIENT_DELETE'
      OR override_flag = 'SERVER_OVERRIDE' AND error_message LIKE 'Somebody has deleted this record%'`;
    for (const { Id } of this.technician.device.read<{ Id: string }>(givenUp)) this.#giveUpNew(Id);
  }

  /**
   * A new record takes everything along that was made for it, also what a sync has already removed. So does a report's
   * signature.
   */
  #giveUpNew(id: string, before = this.#read()): void {
    this.around.book.made.delete(this.nameOf(id));
    this.#forgetFiles(id);
    for (const [name, row] of before) {
      const parents = [row[ORDER], row["ZAVAZ__What_Id__c"], before.waiting.get(name)?.parentId];
      if (isLocalId(row.Id) && parents.includes(id)) this.#giveUpNew(row.Id, before);
    }
  }

  /** The files that wait for upload. */
  #forgetFiles(id: string): void {
    const files = `SELECT Id, name FROM SFAttachments WHERE '${id}' IN (Id, parent_id)
      UNION SELECT Id, replace(name, '.html', '.pdf') FROM QuillsheetHTML WHERE '${id}' IN (Id, record_id)
      UNION SELECT Id, replace(html_name, '.html', '.pdf') FROM QuillsheetSignature WHERE Id = '${id}'`;
    for (const { Id, name } of this.technician.device.read<{ Id: string; name: string }>(files)) {
      if (isLocalId(Id)) this.around.book.files.delete(name);
    }
  }

  #report(faults: string[]): void {
    this.around.book.report(faults.map((fault) => `${this.technician.device.name}: ${fault}`));
  }

  note(...lines: string[]): void {
    const time = new Date().toISOString().slice(14, 23);
    this.around.book.diary.push(...lines.map((line) => `${time} ${this.technician.device.name}: ${line}`));
  }

  async #open(): Promise<void> {
    // a second customer calls while the order of the first is being written
    const processes = this.#readProcesses();
    const last = this.#pages.length > 0 && this.chance.happens(0.2) && processes.find(({ id }) => id === this.#last);
    const process = last || this.chance.one(processes);
    this.#last = process.id;
    const [recordId, details] = this.#targetFor(process);
    const title = `${process.id} ${++this.#opened}`;
    this.note([title, "opens", recordId, details && JSON.stringify(details)].join(" "));
    const page = await this.technician.open(process.id, recordId, details);
    this.note(...this.technician.messages.splice(0).map(({ text }) => `${title}: ${text}`));
    this.#takeInHand(page, title);
  }

  #takeInHand(page: OpenPage, title: string): void {
    if (page.isShown && !page.engine.getPageMetaData()!.isDisplayOnly) this.#pages.push(new PageInHand(page, title));
    else page.close();
  }

  /** Opens a line's own page in the place of this one. */
  async #goToLine({ page, process }: PageInHand): Promise<void> {
    const { details = {} } = page.engine.getTargetData()!.getData()!.getRawValues();
    const links = [...page.grids.values()].flatMap(({ section }) =>
      (section.getData().linkedProcesses ?? []).flatMap(({ processId }) =>
        (details[section.layoutId]?.lines ?? []).map(({ Id }) => ({ Id, processId })),
      ),
    );
    if (links.length === 0) return;
    const { Id, processId } = this.chance.one(links);
    const title = `${processId} ${++this.#opened}`;
    this.note(`${process}: goes on to ${title} ${Id}`);
    this.#pages = this.#pages.filter((hand) => hand.page !== page);
    await page.goToLine(Id, processId);
    this.note(...this.technician.messages.splice(0).map(({ text }) => `${title}: ${text}`));
    this.#takeInHand(page, title);
  }

  /** A checklist may have been begun before. */
  #targetFor({ type, object, sfProcessId }: Process): [recordId?: string, details?: object] {
    if (type === "STANDALONE CREATE") return [];
    const { device } = this.technician;
    // appointments that are moved far away leave the device
    const { Id } = this.#oneOf(device.read<{ Id: string }>(`SELECT Id FROM \`${object}\``)) ?? {};
    if (type !== "CHECKLIST") return [Id];
    const begun = device.read<{ targetId: string; recordId: string }>(
      `SELECT Id AS targetId, ZAVAZ__What_Id__c AS recordId FROM ZAVAZ__Checklist__c
       WHERE ZAVAZ__ChecklistProcessID__c = '${sfProcessId}' AND ZAVAZ__Status__c != 'Completed'`,
    );
    const isNew = begun.length === 0 || this.chance.happens(0.5);
    const { recordId, targetId } = isNew ? { recordId: Id, targetId: undefined } : this.chance.one(begun);
    return [recordId, { dpwActionType: "CHECKLIST", sfProcessId, targetId }];
  }

  async #fillIn(title: string, form: Form): Promise<void> {
    const editors = [...form.editors.values()].filter(({ compositionMetamodel: { readOnly } }) => !readOnly);
    if (editors.length > 0) await this.#putInto(this.chance.one(editors), title, form);
  }

  /** Answers whether everything required is there. Without that, screens don't save. */
  async #fillRequired(title: string, form: Form): Promise<boolean> {
    const missing = () =>
      [...form.editors.values()].filter(({ compositionMetamodel: field, value }) => {
        return !field.readOnly && isRequired(field) && !textOf(storedValue(value));
      });
    for (const editor of missing()) await this.#putInto(editor, title, form);
    return missing().length === 0;
  }

  async #putInto(editor: FieldEditor, title: string, form: Form): Promise<void> {
    const put = await this.#input.for(editor);
    this.note(`${title}: ${(await change(form, put, editor.compositionMetamodel)) || "nothing new"}`);
  }

  async #workOnLines(hand: PageInHand): Promise<void> {
    const grids = [...hand.page.grids.values()];
    if (grids.length === 0) return;
    const grid = this.chance.one(grids);
    const { title, allowNewLines, allowDeleteLines } = grid.section;
    const index = Math.floor(this.chance.next() * grid.rows.length);
    if (grid.rows.length > 0 && allowDeleteLines && this.chance.happens(0.2)) {
      const { Id } = grid.lines[index]!;
      if (Id && !(await mayDelete(Id))) return; // screens refuse it
      this.note(`${hand.process}: removes ${title} ${index} ${Id}`);
      return hand.removeLine(grid, index);
    }
    const isAdded = allowNewLines && this.chance.happens(0.4);
    if (!isAdded && grid.rows.length === 0) return;
    const line = isAdded ? await hand.addLine(grid) : index;
    if (isAdded) this.note(`${hand.process}: adds ${title} ${line} ${grid.lines[line]!.Id}`);
    grid.openLine(line);
    const place = `${hand.process} ${title} ${line}`;
    for (let fields = this.chance.next() * 4; fields > 0; fields--) await this.#fillIn(place, hand.line(grid, line));
    await this.#fillRequired(place, hand.line(grid, line));
    grid.confirmLine();
  }

  async #press({ page, process, header }: PageInHand): Promise<void> {
    const buttons = page.engine.getPageMetaData()!.getHeaderMetaModel().getChildNode("actions") as DPXPageAction[];
    if (buttons.length === 0) return;
    const { title } = this.chance.one(buttons);
    this.note(`${process}: ${title}: ${await change(header, () => page.press(title))}`);
  }

  async #save(hand: PageInHand): Promise<void> {
    if (!(await this.#fillRequired(hand.process, hand.header))) return this.#leave(hand);
    const before = this.#read();
    let latest: PageInHand | undefined = hand;
    if (this.chance.happens(0.05)) latest = await this.#saveOnBusyDevice(hand);
    else if (this.chance.happens(0.1)) this.technician.device.requestsLeft = Math.floor(this.chance.next() * 20);
    if (latest) await this.#saveSince(before, latest, latest === hand);
  }

  /** `isAlone` is false where something else may have changed records since. */
  async #saveSince(before: StoredRecords, hand: PageInHand, isAlone: boolean): Promise<void> {
    const { device } = this.technician;
    this.note(`${hand.process} saves with ${device.requestsLeft} requests left`);
    isAlone &&= !device.manager.getIsRunning();
    const taps = this.chance.happens(0.05) ? 2 : 1;
    const page = hand.page.engine.getPageMetaData()!;
    const hasSnippet = page.getHeaderMetaModel().getPageEventInfoFor("Before Save")?.callType === "JAVASCRIPT";
    const isChecklist = page.getProcessType() === "CHECKLIST";
    const additionalInfo = isChecklist ? this.chance.one(CHECKLIST_SAVES) : {};
    const save = () => hand.page.save({ ...CONFIRMED, additionalInfo });
    const [outcome] = await Promise.all(Array.from({ length: taps }, save));
    isAlone &&= !device.manager.getIsRunning();
    const isSaved = !("stoppedBy" in outcome! || outcome!.error);
    const isCut = device.requestsLeft <= 0;
    this.note(
      [`${hand.process}:`, isSaved ? "is saved" : "is not saved", isCut && "and the power goes", taps > 1 && "twice"]
        .filter((part) => part)
        .join(" "),
    );
    const wanted = hand.wanted(this.nameOf);
    if (isCut) await this.#restart();

    const after = this.#read();
    before.rename();
    if (hasSnippet) {
      isAlone = false; // it may change anything
      // what the org has got meanwhile may only have left the device, as far appointments do
      const isRemoved = (name: string) =>
        isLocalId(currentIdOf(name)) || (isLocalId(name) && after.waiting.get(name)?.operation === "delete");
      wanted.removed.push(...after.since(before).gone.filter(isRemoved));
    }
    const isNew = (name: string) => isLocalId(name) && !this.around.book.made.has(name);
    const lost = lostOf(wanted, after, isNew);
    const reason = "stoppedBy" in outcome! ? outcome.messages.join() : String(outcome!.error ?? "");
    if (reason) this.note(`  ${reason}`);
    const isPartly = reason.startsWith("Not everything could be saved.");
    const isStored = isSaved || lost.length === 0;
    const stored = isStored || isPartly ? storedOf(wanted, after, isNew) : { kept: new Map(), removed: [] };
    this.#report([...(isSaved ? lost : []), ...(isAlone ? surplusOf(stored, before, after) : [])]);
    for (const name of after.since(before).added.filter((each) => wanted.kept.has(each))) {
      this.around.book.make(name, after.waiting.get(name)?.operation === "insert"); // another page may have deleted it
    }
    for (const { Id } of stored.removed.flatMap((name) => before.get(name) ?? [])) {
      if (isLocalId(Id)) this.#giveUpNew(Id, before);
      else this.around.book.remove(this.nameOf(Id));
    }
    this.#remember(stored.kept, before);
    hand.forgetInput();
    if (isCut) return;
    const isDone = additionalInfo.eventType === "submit";
    if (isSaved && !isDone && this.chance.happens(0.2)) await this.#goToLine(hand);
    else if (!isSaved || isDone || this.chance.happens(0.7)) await this.#leave(hand);
  }

  /** The technician tries again later, perhaps after a power cut: then nothing may be missing or doubled. Answers on which page. */
  async #saveOnBusyDevice(hand: PageInHand): Promise<PageInHand | undefined> {
    const { device } = this.technician;
    device.refused = this.chance.one(REFUSED);
    const outcome = await hand.page.save(CONFIRMED);
    const error = "error" in outcome && outcome.error;
    this.note(`${hand.process}: is saved without "${device.refused}": ${error}`);
    device.refused = undefined;
    const goesOff = error && device.requestsLeft > 0 && this.chance.happens(0.5);
    return goesOff ? this.#loseAndResume(hand) : hand;
  }

  #remember(kept: Wanted["kept"], before: StoredRecords): void {
    for (const [name, input] of kept) {
      for (const [field, value] of input) {
        if (value === SOMETHING) {
          this.around.book.typed.forget(name, [field]);
          continue;
        }
        this.around.book.typed.replace(name, field, this.#textOf(before.get(name)?.[field]), this.#textOf(value));
        this.around.book.typed.note(name, field, this.#textOf(value));
      }
    }
  }

  async #leave(hand: PageInHand): Promise<void> {
    this.note(`${hand.process}: is left`);
    this.#pages = this.#pages.filter((page) => page !== hand);
    await hand.page.leave();
    if (!hand.page.isClosed) this.#takeInHand(hand.page, `${hand.process} back`);
  }

  /** The power goes when typing has paused: what was typed is on the page again that is opened then. Answers that page. */
  async #loseAndResume(hand: PageInHand): Promise<PageInHand | undefined> {
    const { engine } = hand.page;
    const page = engine.getPageMetaData()!;
    const isDrafted = page.getProcessType() !== "CHECKLIST" && engine.getNavigationStack().length === 0;
    if (!isDrafted || hand.header.input.size === 0) return hand;
    const [processId, recordId] = [engine.processId!, currentIdOf(engine.getSourceRecordId())];
    const { Id = "" } = engine.getTargetData()!.getData()!.getRawValues();
    const isStored = () => this.#read().has(this.nameOf(Id));
    const wasStored = isStored();
    engine.saveToModel(false);
    engine.draft.writeAtOnce(unsavedInputOf(page));
    if (this.technician.device.requestsLeft <= 0) return void (await this.#restart()); // it went before
    this.note(`${hand.process}: the power goes`);
    await this.#restart();
    if (this.chance.happens(0.3)) this.note(`A sync ${(await this.technician.sync()) ? "is completed" : "fails"}`);
    if (wasStored && !isStored()) return undefined; // appointments that lie far ahead leave the device
    const again = await this.technician.open(processId, currentIdOf(recordId));
    again.engine.draft.forget(); // whoever opens the page next time begins anew
    this.note(...this.technician.messages.splice(0).map(({ text }) => `${hand.process}: ${text}`));
    if (!again.isShown || again.engine.getPageMetaData()!.isDisplayOnly) return void again.close();
    const lost = [...hand.header.input].flatMap(([field, typed]) => {
      const editor = again.editors.get(field);
      if (!editor || editor.compositionMetamodel.readOnly || typed === SOMETHING) return [];
      const there = this.#textOf(storedValue(editor.value));
      return there === this.#textOf(typed) ? [] : `${hand.process} ${field}: "${typed}" was typed, "${there}" is back`;
    });
    this.#report(lost);
    const resumed = hand.resumeOn(again);
    this.#pages.push(resumed);
    return resumed;
  }

  /** From now on what is saved goes up at once. */
  async #sendAtOnce(): Promise<void> {
    const { device } = this.technician;
    device.run("UPDATE MobileDeviceSettings SET value = 'true' WHERE setting_id = 'IPAD018_SET019'");
    await device.synchronizer.refreshSyncSettingValues();
  }

  async #restart(): Promise<void> {
    this.note("The application opens anew");
    this.nameOf(""); // the page forgets what it has learnt
    await this.technician.restart();
    this.#noteWaiting();
    this.#sync = undefined;
    this.#pages = [];
  }

  /** The sync runs beside the work, and much may go wrong in it. */
  #beginSync(): void {
    if (this.#sync) return;
    const { switches } = this.around.org;
    switches.delay = this.chance.next() * 20;
    const kind = this.chance.one(["cut", "answer lost", "busy"] as const);
    const isHindered = this.chance.happens(0.3);
    if (isHindered) switches.mishaps.push({ kind, on: `clientudid:${this.technician.device.name}`, times: 1 });
    const type = this.chance.happens(0.5) ? this.chance.one(["CONFIG", "PURGE"] as const) : "ONECALLSYNC";
    this.note(`A sync begins: ${type}${isHindered ? `, ${kind}` : ""}`);
    const sync = this.technician.sync(type).then((isCompleted) => {
      if (this.#sync !== sync) return;
      this.note(`The sync ${isCompleted ? "is completed" : "fails"}`);
      this.#noteWaiting();
      this.#sync = undefined;
    });
    this.#sync = sync;
  }

  async #workAtOffice(): Promise<void> {
    if (this.chance.happens(0.1)) return this.#deleteAtOffice();
    if (this.chance.happens(0.1)) return this.#moveAtOffice();
    const [object, field] = this.chance.one(SHARED);
    const { Id } = this.#oneOf(await this.technician.askOrg(`SELECT Id FROM ${object}`)) as { Id: string };
    await this.#changeAtOffice(object, Id, field, this.#input.text(20));
  }

  /** An order is split: one of its lines goes to another. */
  async #moveAtOffice(): Promise<void> {
    const line = this.#oneOf(await this.technician.askOrg(`SELECT Id FROM ${LINE}`));
    const order = this.#oneOf(await this.technician.askOrg(`SELECT Id FROM ${ORDER}`));
    if (line && order) await this.#changeAtOffice(LINE, String(line["Id"]), ORDER, String(order["Id"]));
  }

  async #changeAtOffice(object: string, Id: string, field: string, text: string): Promise<void> {
    const [record] = await this.technician.askOrg(`SELECT ${field} FROM ${object} WHERE Id = '${Id}'`);
    await this.around.office.change(object, { Id, [field]: text });
    this.around.book.typed.replace(this.nameOf(Id), field, this.#textOf(record![field]), this.nameOf(text));
    this.around.book.typed.note(this.nameOf(Id), field, this.nameOf(text));
    this.note(`The office changes ${Id} ${field} to "${text}"`);
  }

  /** Whatever somebody has typed there, it must not come back. */
  async #deleteAtOffice(): Promise<void> {
    const object = this.chance.one([LINE, "ZAVAZ__KLOR_Event__c"]);
    const record = this.#oneOf(await this.technician.askOrg(`SELECT Id FROM ${object}`));
    if (!record) return;
    const Id = String(record["Id"]);
    await this.around.office.delete(object, Id);
    this.around.book.deleted.add(Id);
    this.note(`The office deletes ${Id}`);
  }

  /** Notes what waits for the next sync. */
  #noteWaiting(): void {
    for (const table of LOGS) {
      const rows = this.technician.device.read(`SELECT * FROM ${table}`);
      this.note(...rows.map((row) => `  ${table}: ${JSON.stringify(row).slice(0, 500)}`));
    }
  }

  /** People come back to the same few records. */
  #oneOf<Item>(records: readonly Item[]): Item | undefined {
    return this.chance.one(this.chance.happens(0.6) ? [...records.slice(0, 2), ...records.slice(-2)] : records);
  }

  #read(): StoredRecords {
    return new StoredRecords(this.technician.device, this.objects, this.nameOf);
  }

  readonly #textOf = (value: unknown): string => this.nameOf(textOf(value));

  /** A name that never changes: that of a new record is the id that it had first. */
  readonly nameOf = (id: string): string => {
    this.around.book.learn(getOpenRecordRemoteIds());
    return this.around.book.nameOf(id);
  };
}

/** The org holds the id of an appointment's order with 15 characters. */
function isShortened(id = "", whole: unknown): boolean {
  return id.length === 15 && String(whole).startsWith(id);
}
