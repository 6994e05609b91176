import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Container, type ContainerOptions, type Defaults, define } from "#toolkit/toolkit";
import { AttributeField } from "./attribute-field.ts";
import type { Section } from "./stored-attributes.ts";

interface SectionPanelOptions extends ContainerOptions {
  sectionDetails: Section;
  /** Set for an earlier day's values, and if only the office may change them. */
  shouldDisableAllFields?: boolean;
}

/** A section of attributes. Fires "edit" (attribute, value) when the technician has changed one. */
export class SectionPanel extends Container<SectionPanelOptions> {
  static override readonly options: Defaults<SectionPanel> = {
    ...Container.options,
    cls: "explorer-view explorer-attributes",
  };

  readonly #fields = this.__settings.sectionDetails.technicalAttributes.map((attribute) => {
    return new AttributeField(attribute, this.__settings.shouldDisableAllFields === true);
  });

  override initialize(): void {
    super.initialize();
    const { sectionDetails, shouldDisableAllFields } = this.__settings;
    if (shouldDisableAllFields) this.addCls("explorer-past");
    this.element.prepend(headingOf(sectionDetails.title), columnHeads());
    for (const field of this.#fields) {
      if (!field.widget) continue;
      this.add(field.widget);
      field.widget.on("change", () => this.#take(field), undefined, { own: true });
    }
  }

  /** Takes all edits, including text in a field that the technician hasn't left yet. */
  takeEdits(): void {
    for (const field of this.#fields) this.#take(field);
  }

  /** The labels of attributes whose text can't be stored. */
  get __unusable(): string[] {
    return this.#fields.filter((field) => field.isUnusable).map(({ attribute }) => attribute.label);
  }

  #take(field: AttributeField): void {
    const value = field.takeEdit();
    if (value !== undefined) this.fire("edit", field.attribute, value);
  }
}

function headingOf(title = ""): HTMLElement {
  return Object.assign(document.createElement("h3"), { className: "x-legend", textContent: title });
}

function columnHeads(): HTMLElement {
  const heads = Object.assign(document.createElement("div"), { className: "explorer-attributes-head" });
  for (const text of [translate("GRLENS001_TAG148"), translate("GRLENS001_TAG149")]) {
    heads.append(Object.assign(document.createElement("span"), { textContent: text }));
  }
  return heads;
}

define("com.tarvonel.client.asterwell.recordDetails.SectionPanel", "asterwell.sectionPanel", SectionPanel);
