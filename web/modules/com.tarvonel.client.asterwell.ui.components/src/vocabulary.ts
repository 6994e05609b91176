/** The names by which others find the explorer's widgets. Most are the toolkit's own. */
import {
  Button,
  CheckField,
  Container,
  define,
  FieldSet,
  Grid,
  Label,
  Panel,
  SelectField,
  Store,
  TabPanel,
  TextField,
  Toolbar,
  Tree,
} from "#toolkit/toolkit";
import { KLORDateTimePicker } from "#toolkit/touch/form/calendar-picker";
import { KLORMessageBox } from "#toolkit/touch/popups/messages";
import { MenuButton } from "./menu-button.ts";
import { KLORLookup } from "./product-lookup.ts";

const WIDGETS: [name: string, typeName: string, widget: object][] = [
  ["KLORContainer", "klor.container", Container],
  ["KLORPanel", "klor.panel", Panel],
  ["KLORTabPanel", "klor.tabpanel", TabPanel],
  ["KLORButton", "klor.button", Button],
  ["KLORMenuButton", "klor.menubutton", MenuButton],
  ["KLORGrid", "klor.grid", Grid],
  ["KLORTextField", "klor.textfield", TextField],
  ["KLORComboBox", "klor.combobox", SelectField],
  ["KLORToolbar", "klor.toolbar", Toolbar],
  ["KLORFieldSets", "klor.fieldset", FieldSet],
  ["Checkbox", "klor.checkbox", CheckField],
  ["Label", "klor.label", Label],
  ["Tree", "klor.tree", Tree],
  ["DateTimePicker", "klor.datetimepicker", KLORDateTimePicker],
  ["KLORLookup", "klor.lookup", KLORLookup],
  ["MessageBox", "klor.messagebox", KLORMessageBox],
];

/** Once, at the start. */
export function nameWidgets(): void {
  for (const [name, typeName, widget] of WIDGETS) {
    define(`com.tarvonel.client.asterwell.ui.components.${name}`, typeName, widget);
  }
  define("com.tarvonel.client.ui.components.composites.impl.KLORStore", "klor.store", Store);
}
