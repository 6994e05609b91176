/*
 * Shows one machine's attributes at a time and passes every edit on to the changes that belong to
 * that machine. Showing a machine first takes the edits left in the old fields, then reads the new
 * values and builds a panel for each section. Reading takes time, so after each wait the code
 * checks that the screen still stands where it did. Saves run on their own and report failures
 * under the name of their machine, even when another one is shown by then.
 */
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Button, Container, define, Label } from "#toolkit/toolkit";
import type { IBNode } from "../ibtree/node.ts";
import { saveOutOfSight, saveWhileTyping, tellOfLoss, unsaved } from "../saving.ts";
import { application } from "../screen.ts";
import { AttributeChanges, attributeSaves } from "./attribute-changes.ts";
import { longDate, MachineAttributes } from "./machine-attributes.ts";
import { SectionPanel } from "./section-panel.ts";
import type { Attribute } from "./stored-attributes.ts";

/** A machine's technical attributes, with their current values and those of an earlier day. Every edit is stored at once. */
export class RecordDetails extends Container {
  readonly title = translate("GRLENS001_TAG142");
  /**
   * Set before the attributes are read, so a later call can be recognised by it while an earlier
   * one still waits.
   */
  #machine?: IBNode;
  /** "none" if the machine has no attributes. It may get some with another product. */
  #attributes?: MachineAttributes | "none";
  /**
   * The editable panels of today's values. Those of the earlier day aren't kept here, as no edits
   * can come from them.
   */
  #current: SectionPanel[] = [];

  override initialize(): void {
    super.initialize();
    // Takes the edits first, so that the saves waited for include text in a field that still has
    // the focus.
    const save = () => {
      this.#takeEdits();
      return attributeSaves.end();
    };
    saveOutOfSight(save, attributeSaves, this.__lifetime);
    saveWhileTyping(this.element, () => this.#takeEdits(), this.__lifetime);
    // Changes that the last page couldn't finish are saved under their own machine, whichever is
    // shown first.
    for (const left of AttributeChanges.fromLastPage()) void this.#report(left.machine, left.save());
    // The values may have changed while the screen was hidden. The call returns early if they
    // haven't.
    this.on("show", () => this.#machine && void this.showMachine(this.#machine));
  }

  /**
   * Shows the machine, or leaves the fields alone if it is already shown and nothing newer is
   * stored.
   */
  async showMachine(machine: IBNode): Promise<void> {
    // a sync may have given a new machine another id
    const isShown = this.#machine && currentIdOf(this.#machine.id) === currentIdOf(machine.id);
    if (isShown && !(await this.#isOutdated())) return;
    this.#clear();
    this.#machine = machine;
    const attributes = await MachineAttributes.of(machine);
    // Another machine may have been chosen during the read. Without this check, the slower answer
    // would put its fields on the wrong machine's screen.
    if (this.#machine !== machine || this.isDestroyed) return;
    if (typeof attributes === "string") {
      this.#attributes = "none";
      this.add(Label.create({ text: attributes, cls: "explorer-view" }));
      return;
    }
    this.#attributes = attributes;
    // A template becomes the machine's own attributes as soon as it is shown, before any edit. The
    // fields don't wait for it.
    if (!attributes.isStored && !attributes.isFixed) void this.#report(machine, attributes.changes.store());
    this.#show(attributes);
  }

  /** Whether a sync has changed the values. False while the technician is typing, so that the field isn't replaced. */
  async #isOutdated(): Promise<boolean> {
    // Remembered to notice, after the read, whether the screen has been filled anew meanwhile.
    const attributes = this.#attributes;
    if (attributes === "none") return true;
    const isOutdated = await attributes?.areOutdated();
    // Looked up after the read, because the technician may have begun to type during it. A
    // checkbox may keep the focus, since it holds no half-typed text.
    const isTyping = this.element.querySelector("input:not([type=checkbox]):focus") !== null;
    // Text that can't be stored exists only in its field, so the fields also stay while there is
    // any.
    return isOutdated === true && attributes === this.#attributes && !isTyping && this.#unusable.length === 0;
  }

  /** Called before the page closes. Resolves when the technician has been told about text that can't be stored. */
  async __finish(): Promise<void> {
    // The order matters: edits are taken while the panels are still listed, and the list is
    // emptied before the first wait. A second call, as from destroy after a clear, then finds
    // nothing and doesn't tell of the same loss twice.
    this.#takeEdits();
    const { text = "" } = this.#machine ?? {};
    const unusable = this.#unusable;
    this.#current = [];
    if (unusable.length > 0) await tellOfLoss(unusable, text);
  }

  get #unusable(): string[] {
    return this.#current.flatMap(({ __unusable: unusable }) => unusable);
  }

  #clear(): void {
    // Not awaited, but it runs up to its first wait at once, so edits and unusable labels are
    // collected before the fields are removed.
    void this.__finish();
    this.#attributes = undefined;
    this.removeAll();
  }

  #takeEdits(): void {
    for (const section of this.#current) section.takeEdits();
  }

  #show(attributes: MachineAttributes): void {
    const { sections, previous, isFixed: shouldDisableAllFields } = attributes;
    this.#current = sections.map((sectionDetails) => SectionPanel.create({ sectionDetails, shouldDisableAllFields }));
    for (const section of this.#current) {
      section.on("edit", (attribute: Attribute, value: Attribute["defaultValue"]) => {
        // Uses the machine of these attributes and not the one on the screen, which may already be
        // another when the edit arrives.
        void this.#report(attributes.changes.machine, attributes.change(attribute, value));
      });
    }
    // Stays empty if there is no earlier entry or it couldn't be read. The button for it is then
    // disabled.
    const past = (previous?.sections ?? []).map((sectionDetails) => {
      return SectionPanel.create({ sectionDetails, shouldDisableAllFields: true });
    });
    const now = Container.create({ id: "currentDetailsPanel", items: this.#current });
    const then = Container.create({ id: "historyDetailsPanel", items: past, hidden: true });
    this.add([this.#createSwitch(now, then, previous?.day), now, then]);
  }

  /** Shows the date of the values, and buttons that switch between today's and the earlier ones. */
  #createSwitch(now: Container, then: Container, earlierDay?: string): Container {
    const day = Label.create({ text: longDate() });
    const toCurrent = Button.create({ id: "taHistoryCurrentButton", text: translate("GRLENS001_TAG145") });
    const toPrevious = Button.create({ id: "taHistoryPreviousButton", text: translate("GRLENS001_TAG146") });
    const show = (isPast: boolean) => {
      now.setHidden(isPast);
      then.setHidden(!isPast);
      // The earlier day is known here, since the button that leads to it is disabled without one.
      day.setText(isPast ? earlierDay! : longDate());
      toCurrent.setDisabled(!isPast);
      toPrevious.setDisabled(isPast || earlierDay === undefined);
      toCurrent.element.ariaPressed = String(!isPast);
      toPrevious.element.ariaPressed = String(isPast);
    };
    show(false);
    toCurrent.on("tap", () => {
      show(false);
      // The tapped button has just been disabled and would lose the focus, so the other one takes
      // it for keyboard users.
      toPrevious.element.focus();
    });
    toPrevious.on("tap", () => {
      show(true);
      toCurrent.element.focus();
    });
    const buttons = Container.create({ cls: "x-button-set", layout: "hbox", items: [toCurrent, toPrevious] });
    const layout = { type: "hbox", align: "center", pack: "justify" } as const;
    return Container.create({ cls: "explorer-snapshot", layout, items: [day, buttons] });
  }

  /**
   * Never rejects, so callers can leave it unawaited. A failed save ends in a message that names
   * the machine.
   */
  async #report(machine: IBNode, storing: Promise<void>): Promise<void> {
    try {
      await storing;
    } catch {
      application().showQuickMessage("error", unsaved(machine.text, [translate("GRLENS001_TAG148")]));
    }
  }

  override destroy(): void {
    // Has to come before the parent's destroy, while the fields can still be read, and only the
    // first time.
    if (!this.isDestroyed) void this.__finish();
    super.destroy();
  }
}

define("com.tarvonel.client.asterwell.recordDetails.RecordDetails", "asterwell.recordDetails", RecordDetails);
