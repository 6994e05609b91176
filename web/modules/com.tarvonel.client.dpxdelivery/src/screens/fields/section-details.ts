/*
 * Shows groups of fields in a plain container and leaves the creation of the editors to the
 * section builder plugin. For each section of the model, the builder makes a field set and hands
 * it back through addSectionContent. It asks this container whether it is read-only while it
 * builds, so that has to be settled before applyModel runs.
 */
import { KLORContainer } from "#toolkit/shared/controls";
import type { Accessors, ContainerOptions, Defaults, ItemSettings } from "#toolkit/toolkit";
import type { DPXPageSection } from "../../engine.ts";
import type { EditorHost, FieldGroup } from "../hosts.ts";
import type { TransactionView } from "../transaction-view.ts";
import type { SectionBuilderPlugin } from "./section-builder.ts";
import { whenBack } from "./tap-guards.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.sectiondetails": typeof SectionDetails;
  }
}

interface Contents {
  /** The fields to show. */
  model?: FieldGroup;
  readOnly?: boolean;
  view?: TransactionView;
}

export interface SectionDetailsOptions extends ContainerOptions, Contents {}

export interface SectionDetails extends Accessors<Required<Contents>> {}

/** The fields of a line, or of another group, without a frame. */
export class SectionDetails extends KLORContainer<SectionDetailsOptions> implements EditorHost {
  static override readonly options: Defaults<SectionDetails> = {
    ...KLORContainer.options,
    width: "100%",
    plugins: [{ type: "dpx.delivery.sectionbuilder", id: "sectionBuilder" }],
    view: undefined,
    readOnly: true,
    model: undefined,
  };

  override initialize(): void {
    super.initialize();
    // The builder fires this event here when an editor loses focus, and bubbling passes it on to
    // the containers around.
    this.enableBubble("inputblur");
  }

  __getSectionBuilder(): SectionBuilderPlugin {
    return this.getPlugin<SectionBuilderPlugin>("sectionBuilder")!;
  }

  /** Builds the fields. Containers of other modules add to them. */
  applyModel(model: FieldGroup): FieldGroup {
    // A group without "sections", such as a line, becomes its own single section with index 0.
    const sections = (model.getChildNode("sections") as DPXPageSection[] | undefined) ?? [model];
    for (const [index, section] of sections.entries()) this.__getSectionBuilder().buildSection(section, index);
    // Needs the view already, since whenBack registers its listeners on it at once.
    whenBack(this, this.getView(), (view) => {
      view.__disabled = false;
    });
    return model;
  }

  addSectionContent(fieldSet: ItemSettings, _group: FieldGroup, _index: number): void {
    this.add(fieldSet);
  }
}
