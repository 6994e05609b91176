/** What the explorer has of its own. Its captions are plain text, whatever they hold. */
import { nameWidgets } from "#modules/com.tarvonel.client.asterwell.ui.components/src/vocabulary";
import {
  alert,
  CheckGrid,
  confirm,
  MenuButton,
  openDialog,
  SearchBar,
} from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { prepareToolkit } from "#toolkit/testing/page";
import { wear } from "#toolkit/theme/wear";
import { Button, Container, FieldSet, type Item, Label, Store, takeCaptionsAsText, viewport } from "#toolkit/toolkit";
import dialogs from "../web/modules/com.tarvonel.client.asterwell/src/ui/root/dialogs.css?inline";

const SCRIPT = '<img src=x onerror="document.title=1"> & Sons';
const CUSTOMERS = ["Northfield Dairy", SCRIPT, "Lakeview Hospital, east wing with the new boiler house"];

prepareToolkit();
takeCaptionsAsText();
nameWidgets();
wear(dialogs);

const columns = [
  { text: "Name", dataIndex: "Name", flex: 2 },
  { text: "Family", dataIndex: "Family" },
];
const machines = () =>
  Store.create({ data: CUSTOMERS.map((Name, at) => ({ Name, Family: at % 2 ? "Parts" : "Pumps" })) });

function section(title: string, items: Item[]): Item {
  return FieldSet.create({ title, items });
}

function opener(text: string, handler: () => void): Item {
  return Button.create({ text, handler });
}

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
        opener("Dialog", () => {
          const grid = CheckGrid.create({ store: machines(), columns });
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
