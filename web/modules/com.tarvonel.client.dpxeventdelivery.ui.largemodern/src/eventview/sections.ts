/** The two sections of the form for a new event. */

import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import { define, type Field, type ItemSettings, type PanelOptions } from "#toolkit/toolkit";
import type { EventTimes } from "./event-checks.ts";

/**
 * Makes the two short names known to the type checker. They have to match those passed to define
 * below.
 */
declare module "#lib/utils" {
  interface Classes {
    "dpxevent.eventtimesection": typeof EventTimeSection;
    "dpxevent.eventinfosection": typeof EventInfoSection;
  }
}

export interface TimeSectionOptions extends PanelOptions {
  /**
   * Without them, both fields start out empty.
   */
  times?: EventTimes;
}

export class EventTimeSection extends KLORPanel<TimeSectionOptions> {
  /**
   * Takes its own option out and hands the others on. The title and items from section are spread
   * last, so they win over any that the caller passes.
   */
  protected override __prepare({ times, ...others }: TimeSectionOptions): TimeSectionOptions {
    const field = (itemId: string, label: string, value?: string) => ({
      ...editor("klor.field.datetime", itemId, label),
      width: "50%",
      required: true,
      value,
    });
    const fields = [
      field("startDateTime", "Start Date and Time", times?.start),
      field("endDateTime", "End Date and Time", times?.end),
    ];
    return { ...others, ...section("Times", fields) };
  }

  /** A time is empty if its field is. */
  getTimes(): EventTimes {
    return { start: readField(this, "startDateTime"), end: readField(this, "endDateTime") };
  }
}

export interface InfoSectionOptions extends PanelOptions {
  /** Absent if the object has no such field. */
  subjectLength?: number;
  descriptionLength?: number;
  /**
   * Leaving it out hides the description, just as false does.
   */
  takesDescription?: boolean;
}

export class EventInfoSection extends KLORPanel<InfoSectionOptions> {
  protected override __prepare(settings: InfoSectionOptions): InfoSectionOptions {
    const { subjectLength, descriptionLength, takesDescription, ...others } = settings;
    const field = { width: "100%", enableBarcode: false };
    const subject = { ...editor("klor.field.text", "subject", "Subject"), ...field, required: true };
    const description = { ...editor("klor.field.textarea", "description", "Description"), ...field };
    // A hidden description is still among the items, because getTexts looks it up in either case.
    const fields = [
      { ...subject, maxLength: subjectLength },
      { ...description, maxLength: descriptionLength, hidden: !takesDescription },
    ];
    return { ...others, cls: "dpxevent-new", ...section("Information", fields) };
  }

  getTexts(): { subject: string; description: string } {
    return { subject: readField(this, "subject"), description: readField(this, "description") };
  }
}

function section(title: string, items: ItemSettings[]) {
  // The fields lie one level below the section, inside this field set, so readField has to search
  // for them with down.
  const fieldSet = { xtype: "klor.fieldset", cls: "dpx-delivery-fieldset", width: "100%", labelAlign: "top", items };
  return { title: translatePageWords(title), items: [fieldSet] };
}

/**
 * The itemId is the key by which readField finds the field again, so the two must agree.
 */
function editor(xtype: string, itemId: string, label: string): ItemSettings {
  return { xtype, itemId, label: translatePageWords(label), clearIcon: false };
}

/**
 * A field without a value gives an empty text, which findErrors reports as a missing time. The
 * section must contain a field with this id.
 */
function readField(section: KLORPanel, itemId: string): string {
  return String(section.down<Field>(`#${itemId}`)!.getValue() ?? "");
}

const eventview = "com.tarvonel.client.dpxeventdelivery.ui.largemodern.eventview";
// Both calls run when this module is imported, so a form that names a section by its xtype depends
// on that import.
define(`${eventview}.EventTimeSection`, "dpxevent.eventtimesection", EventTimeSection);
define(`${eventview}.EventInfoSection`, "dpxevent.eventinfosection", EventInfoSection);
