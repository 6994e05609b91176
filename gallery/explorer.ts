/** The explorer's own widgets. Their captions are always plain text, never markup. */
import { KLOR } from "#lib/utils";
import type { KLORTree } from "#modules/com.tarvonel.client.asterwell.ui.components/src/searchable";
import { nameWidgets } from "#modules/com.tarvonel.client.asterwell.ui.components/src/vocabulary";
import {
  alert,
  CheckGrid,
  confirm,
  KLORCarousel,
  KLORProgressBar,
  type KLORWindow,
  Menu,
  MenuButton,
  openDialog,
  SearchBar,
} from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { prepareToolkit } from "#toolkit/testing/page";
import { addStyles } from "#toolkit/theme/styles";
import { Button, Container, FieldSet, type Item, Label, Store, takeCaptionsAsText, viewport } from "#toolkit/toolkit";
import progress from "../web/modules/com.tarvonel.client.asterwell/src/ui/progress/progress.css?inline";
import dialogs from "../web/modules/com.tarvonel.client.asterwell/src/ui/root/dialogs.css?inline";
import found from "../web/modules/com.tarvonel.client.asterwell.ui.components/src/searchable.css?inline";

/**
 * Read as markup, the image would fail to load and set the document's title to 1. Shown as text,
 * the tag and the ampersand appear just as they are written.
 */
const SCRIPT = '<img src=x onerror="document.title=1"> & Sons';
/**
 * Positions matter: the menu below disables the entry at index 2, the long one.
 */
const CUSTOMERS = ["Northfield Dairy", SCRIPT, "Lakeview Hospital, east wing with the new boiler house"];

// These calls come before the first widget is created, since captions made earlier would not be
// covered by the setting, and widgets are asked for by name further down.
prepareToolkit();
takeCaptionsAsText();
nameWidgets();
// Vite hands over a style sheet imported with ?inline as a string and doesn't add it to the page,
// so that has to be done here.
for (const css of [dialogs, progress, found]) addStyles(css);

const columns = [
  { text: "Name", dataIndex: "Name", flex: 2 },
  { text: "Family", dataIndex: "Family" },
];
/**
 * A function, so that each grid gets a store of its own and the one in the dialog shares nothing
 * with the one on the page. The families alternate: Pumps, Parts, Pumps.
 */
const machines = () =>
  Store.create({ data: CUSTOMERS.map((Name, at) => ({ Name, Family: at % 2 ? "Parts" : "Pumps" })) });

function section(title: string, items: Item[]): Item {
  return FieldSet.create({ title, items });
}

const bar = KLORProgressBar.create();
// Set before the bar is placed on the page, so it appears with its progress from the start.
bar.updateProgress(0.4, "Products");
const pictures = KLORCarousel.create({ cls: "explorer-pictures", height: 200 });
// This is markup on purpose, unlike the captions: three empty elements for the carousel to show.
pictures.setContent("<i></i><i></i><i></i>");

/**
 * Created by its registered name; the type argument only tells the compiler what comes back. The
 * Ids are the positions 0 to 2.
 */
const tree = KLOR.create<KLORTree>("com.tarvonel.client.asterwell.ui.components.Tree", {
  height: 160,
  root: CUSTOMERS.map((text, id) => ({ id, text })),
});
// Among the three captions only "Northfield Dairy" holds the word, and with a capital letter. The
// search is made before the tree is shown.
tree.search("dairy");

/**
 * The handler gets no arguments. A button whose handler needs the pressed button itself, like the
 * one for the menu, is created directly instead.
 */
function opener(text: string, handler: () => void): Item {
  return Button.create({ text, handler });
}

// The widgets in these sections are created at once, while those under "Over the screen" come into
// being only when their button is pressed. Entries with an xtype are plain descriptions, from
// which the container makes the widgets.
viewport().add(
  Container.create({
    scrollable: "vertical",
    items: [
      section("Menus", [
        MenuButton.create({ text: SCRIPT, menuItems: CUSTOMERS.map((text, at) => ({ text, disabled: at === 2 })) }),
        MenuButton.create({ text: "Without entries" }),
        MenuButton.create({ text: "Disabled", disabled: true, menuItems: [{ text: "Never seen" }] }),
      ]),
      section("Texts", [Label.create({ text: SCRIPT })]),
      section("Values", [
        { xtype: "klor.displayfield", label: "Customer", value: SCRIPT },
        { xtype: "klor.datefield", label: "Installed", value: "2024-03-05" },
        { xtype: "klor.timefield", label: "Opens at", value: "14:05" },
        { xtype: "klor.datetimefield", label: "Last visit", value: "2024-03-05T14:05:00" },
      ]),
      section("How far a sync is", [bar, pictures]),
      section("A tree that was searched", [tree]),
      section("Rows that are ticked by their boxes", [
        SearchBar.create({ buttons: [{ text: "Create New" }] }),
        CheckGrid.create({ store: machines(), columns, autoHeight: true, ariaLabel: "Machines" }),
      ]),
      section("Over the screen", [
        opener("Message", () => void alert({ message: `${SCRIPT}\nhas no machines.` })),
        opener(
          "Question",
          () => void confirm({ message: "Are you sure?", choices: { all: "Clone all child Records" } }),
        ),
        opener("Window", () => {
          const text = "Close";
          // The handler may name sheet although it is still being created, because it runs only on
          // a later press. A new window is made for every opening.
          const sheet = KLOR.create<KLORWindow>("com.tarvonel.client.ui.components.controls.impl.KLORWindow", {
            title: "Machines",
            items: [Label.create({ text: SCRIPT })],
            buttons: [{ text, handler: () => sheet.close() }],
          });
          sheet.show();
        }),
        Button.create({
          text: "Menu",
          // The pressed button is handed on, so that the menu opens beside it.
          handler: (button) => Menu.create({ items: CUSTOMERS.map((text) => ({ text })) }).showBy(button),
        }),
        opener("Dialog", () => {
          // Created anew for each opening, so no ticks remain from the dialog before.
          const grid = CheckGrid.create({ store: machines(), columns });
          // The function receives answer, which ends the dialog. All three buttons call it without
          // a value, and the outcome is not used, so Add and Cancel do the same here.
          void openDialog((answer) => ({
            title: "Products",
            titleButtons: [{ text: "Back", handler: () => answer() }],
            items: [SearchBar.create({ docked: "top" }), grid],
            buttons: [
              { text: "Add", handler: () => answer() },
              { text: "Cancel", handler: () => answer() },
            ],
          }));
        }),
      ]),
    ],
  }),
);
