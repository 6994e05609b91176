/*
 * Shows one line of a record on a page of its own, with its fields in a scrollable details card.
 * Whenever a line is shown, the page title is worked out again from its name.
 */
import type { DPXPageDetail, FlatLine } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { LineDetails } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translatePage } from "#toolkit/core/texts";
import { define } from "#toolkit/toolkit";

export class LineDetailsView extends LineDetails {
  protected override __showFields(section: DPXPageDetail): void {
    this.add({
      xtype: "dpx.delivery.details",
      itemId: "details",
      flex: 1,
      scrollable: "vertical",
      view: this,
      model: section,
    });
  }

  protected override __showLine(line?: FlatLine): void {
    super.__showLine(line);
    this.setViewInfo({ windowTitle: this.#title, menuItems: "wizards" });
  }

  get #title(): string {
    const { objectName, title } = this.sectionModel!;
    // Without data, the title is that of the section. With data but no name, the line counts as
    // new: in the section "Part" it is called "New Part".
    if (!this.dataModel) return title;
    const name = this.dataModel[MetaData.getNameField(objectName)];
    // The title is inserted by a function because replace would give "$&" and similar signs in a
    // plain string a special meaning.
    return String(name || translatePage("TAG0055", "New {{title}}").replace("{{title}}", () => title));
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.homeview.LineDetailsView",
  "dpx.delivery.linedetails",
  LineDetailsView,
);
