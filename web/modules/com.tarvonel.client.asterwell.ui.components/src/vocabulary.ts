/** The names under which other code finds the explorer's widgets. Most of the widgets come from the toolkit. */

import { KLORDateField, KLORSearchField, KLORTimeOfDayField } from "#toolkit/shared/form";
import { KLORDateTimePicker } from "#toolkit/shared/form/calendar-picker";
import { KLORMessageBox } from "#toolkit/shared/popups/messages";
import { Container, type Defaults, define, Image, Label, Panel, TabPanel, TextField, Toolbar } from "#toolkit/toolkit";
import { KLORCarousel } from "./carousel.ts";
import { KLORDatetime } from "./dates.ts";
import { KLORWindow } from "./dialog.ts";
import { Checkbox, KLORFieldContainer } from "./fields.ts";
import { KLORButton, Menu, MenuButton } from "./menu-button.ts";
import { KLORLookup } from "./product-lookup.ts";
import { KLORProgressBar } from "./progress-bar.ts";
import { KLORComboBox, KLORGrid, KLORStore, KLORTree } from "./searchable.ts";

/** A text with a label, which can't be edited. */
class KLORDisplayField extends TextField {
  /**
   * A static property replaces the inherited one as a whole, so the spread carries the text
   * field's other defaults over.
   */
  static override readonly options: Defaults<KLORDisplayField> = { ...TextField.options, readOnly: true };
}

/**
 * The packages that the full names start with. They are part of the names by which other code asks
 * for a widget, so changing one breaks those lookups.
 */
const OWN = "com.tarvonel.client.asterwell.ui.components";
const CONTROLS = "com.tarvonel.client.ui.components.controls.impl";
const COMPOSITES = "com.tarvonel.client.ui.components.composites.impl";

/**
 * Each row holds the full name, the short type name (undefined for the carousel, which gets none)
 * and the class. One class may stand in several rows: KLORFieldContainer also serves as checkbox
 * group and field set. Where a type name is repeated, as "klor.tree" and "klor.window" are, both
 * rows give the same class, so their order doesn't matter. A new row that reuses a type name has
 * to keep to that.
 */
const WIDGETS: [name: string, typeName: string | undefined, widget: object][] = [
  [`${OWN}.KLORContainer`, "klor.container", Container],
  [`${OWN}.KLORPanel`, "klor.panel", Panel],
  [`${OWN}.KLORFormPanel`, "klor.formpanel", Panel],
  [`${OWN}.KLORTabPanel`, "klor.tabpanel", TabPanel],
  [`${OWN}.KLORCarousel`, undefined, KLORCarousel],
  [`${OWN}.KLORButton`, "klor.button", KLORButton],
  [`${OWN}.KLORMenuButton`, "klor.menubutton", MenuButton],
  [`${OWN}.Menu`, "klor.menu", Menu],
  [`${OWN}.KLORGrid`, "klor.grid", KLORGrid],
  [`${OWN}.KLORTextField`, "klor.textfield", TextField],
  [`${OWN}.KLORTextSearch`, "klor.searchtext", KLORSearchField],
  [`${OWN}.KLORDisplayField`, "klor.displayfield", KLORDisplayField],
  [`${OWN}.KLORComboBox`, "klor.combobox", KLORComboBox],
  [`${OWN}.KLORToolbar`, "klor.toolbar", Toolbar],
  [`${OWN}.KLORProgressBar`, "klor.progressbar", KLORProgressBar],
  [`${OWN}.KLORFieldContainer`, "klor.fieldcontainer", KLORFieldContainer],
  [`${OWN}.KLORCheckboxGroup`, "klor.checkboxgroup", KLORFieldContainer],
  [`${OWN}.KLORFieldSets`, "klor.fieldset", KLORFieldContainer],
  [`${OWN}.Checkbox`, "klor.checkbox", Checkbox],
  [`${OWN}.Label`, "klor.label", Label],
  [`${OWN}.KLORTree`, "klor.tree", KLORTree],
  [`${OWN}.Tree`, "klor.tree", KLORTree],
  [`${OWN}.DateTimePicker`, "klor.datetimepicker", KLORDateTimePicker],
  [`${OWN}.KLORLookup`, "klor.lookup", KLORLookup],
  [`${OWN}.MessageBox`, "klor.messagebox", KLORMessageBox],
  [`${CONTROLS}.KLORImage`, "klor.image", Image],
  [`${CONTROLS}.KLORDate`, "klor.datefield", KLORDateField],
  [`${CONTROLS}.KLORTime`, "klor.timefield", KLORTimeOfDayField],
  [`${CONTROLS}.KLORDatetime`, "klor.datetimefield", KLORDatetime],
  [`${CONTROLS}.KLORWindow`, "klor.window", KLORWindow],
  [`${COMPOSITES}.KLORWindow`, "klor.window", KLORWindow],
  [`${COMPOSITES}.KLORStore`, "klor.store", KLORStore],
];

/** Called once, at the start. */
export function nameWidgets(): void {
  // The rows are registered by this call and not by the import of the table, so it has to run
  // before other code creates a widget by one of these names.
  for (const [name, typeName, widget] of WIDGETS) define(name, typeName, widget);
}
