/*
 * Builds one long page of sample widgets and puts it on the screen, for people to look at and for
 * tests and pictures to work on. Each section comes from a function of its own that returns plain
 * settings, and the page type passed in turns them into widgets. Sections drop direct items whose
 * type isn't registered, so a tablet and a phone can share the same list. The sample data at the
 * top is shared between sections, and it includes a very long text and a piece of markup to show
 * how widgets cope with both.
 */
import { KLOR } from "#lib/utils";
import type { Progressbar } from "#toolkit/shared/controls/progress-bar";
import { prepareWidgets } from "#toolkit/testing/page";
import { addStyles } from "#toolkit/theme/styles";
import { type Container, type Item, type ItemSettings, isKnown, type Row, Tree, viewport } from "#toolkit/toolkit";

/**
 * Longer than a field or an option has room for, so that cutting off and wrapping can be seen.
 */
const LONG =
  "Replace the circulation pump of the second heating circuit, bleed all radiators on floors three to five, and show the caretaker how to top up the water";
/**
 * If a widget inserted this as HTML, an image element would appear and its failed load would
 * change the page's title. Shown as text, it stays readable with its angle brackets, and the
 * gallery's test relies on both signs.
 */
const SCRIPT = '<img src=x onerror="document.title=1">';

/**
 * The values are what a field stores and the labels what it shows, so "r;b" in a field for several
 * choices stands for Red and Blue.
 */
const COLOURS = [
  { label: "Red", value: "r" },
  { label: "Green", value: "g" },
  { label: "Blue", value: "b" },
  { label: LONG, value: "long" },
  { label: SCRIPT, value: "markup" },
];

/**
 * Customers repeat after four rows and states after three, so a pair of them comes back after
 * twelve. Index 5 gives WO-00006 for Bakery Lindqvist, "Done", with 1.25 hours. One row in four
 * has the markup as its customer.
 */
const ORDERS: Row[] = Array.from({ length: 40 }, (_, index) => ({
  name: `WO-${String(index + 1).padStart(5, "0")}`,
  customer: ["Harbour Hotel", "Bakery Lindqvist", SCRIPT, "City Hospital, east wing"][index % 4],
  status: ["Open", "On its way", "Done"][index % 3],
  hours: index / 4,
}));

/**
 * Splits at a comma and the white space after it, line breaks included, so names may contain
 * single spaces but no comma. The names stand in alphabetical order, with Ä among the A's, for the
 * list that has an index bar.
 */
const CUSTOMERS: Row[] =
  `Aalto Gardens, Adler Pharmacy, Ärztehaus Mitte, Bakery Lindqvist, Bay Hotel, City Hospital, Cold Store Nord, Dairy Northfield,
  Dental Clinic Roth, Elm Street School, Ferry Terminal, Fire Station 4, Grand Theatre, Harbour Hotel, Hill Nursery, Ice Rink,
  Jansen Motors, Kiel Aquarium, Lakeside Camp, Library East, Market Hall, Museum of Glass, North Bridge Works, Old Mill, Opera,
  Paper Mill Voss, Quarry Lind, River Bakery, Sauna Tove, Swim Hall, Town Hall, University Lab, Vineyard Kerr, Water Works, Zoo`
    .split(/,\s+/)
    .map((text) => ({ text }));

/**
 * A node with an empty `children` array and one without the property are both here, as are nodes
 * with a tick, with an unticked box and with no `checked` at all.
 */
const DEVICES = [
  {
    text: "Harbour Hotel",
    id: "hotel",
    children: [
      { text: "Boiler", checked: true, children: [] },
      { text: SCRIPT, checked: false },
    ],
  },
  { text: "City Hospital", children: [] },
];

/**
 * Each `dataIndex` names a field of the orders above. Work order and Hours have fixed widths,
 * while Customer and Status share what is left at two to one. The editable grid takes over the
 * first column by its position, so that one has to stay the work order.
 */
const COLUMNS = [
  { text: "Work order", dataIndex: "name", width: 130 },
  { text: "Customer", dataIndex: "customer", flex: 2, minWidth: 120 },
  { text: "Status", dataIndex: "status", flex: 1 },
  { text: "Hours", dataIndex: "hours", width: 90, align: "right" },
];

/**
 * Settings for the number field inside a grid cell. The grid adds an `ariaLabel` to them, because
 * a field in a cell has no label of its own.
 */
const HOURS = { xtype: "klor.field.double", precision: 2, clearIcon: false, enableBarcode: false };

/** Puts the whole gallery on the page, into a component of this type. Widgets that the page doesn't have are left out. */
export function showWidgets(pageType: string): Container {
  // Comes before the first `KLOR.create`, as the widgets below depend on this preparation.
  prepareWidgets();
  addStyles(`
    .gallery-row > .x-inner { display: flex; flex-wrap: wrap; align-items: center; gap: 12px; padding: 4px 8px 8px; }
    .gallery-colour { flex: 1 1 150px; padding: 28px 8px 4px; border: 1px solid var(--line); border-radius: var(--corner);
      font: 700 14px / 20px var(--font); }
  `);
  // The order of the calls is the order on the page. Each call returns settings only, apart from
  // the tree among the rows, which is created at once.
  const page = KLOR.create<Container>(pageType, {
    scrollable: "vertical",
    items: [
      colours(),
      buttons(),
      fields(),
      states(),
      texts(),
      numbers(),
      choices(),
      dates(),
      rows(),
      panels(),
      popups(),
      signature(),
    ],
  });
  // The page has to be in the viewport before the next steps, which look for a button in its
  // element and move the focus there.
  viewport().add(page);
  // otherwise the browser scrolls to the calendar, whose selected day takes the focus as in a dialog
  page.element.querySelector<HTMLElement>("button:enabled")?.focus();
  // The bar is found by the `itemId` that the buttons section gives it. A page without that widget
  // is simply passed over.
  page.down<Progressbar>("#progress")?.updateProgress(45);
  return page;
}

/**
 * An item without an `xtype` counts as a button when the unknown types are filtered out. The
 * filter looks at the direct items; what a row or a panel contains is handed on as it is. `more`
 * comes last, so it can add settings such as `labelAlign` or replace the ones given here.
 */
function section(title: string, items: Item[], more: object = {}): Item {
  const known = items.filter((item) => isKnown((item as ItemSettings).xtype ?? "klor.button"));
  return { xtype: "klor.fieldset", title, items: known, ...more } as Item;
}

/**
 * The class ties the container to the style rule in `showWidgets`, which sets its items side by
 * side and wraps them when the line is full.
 */
function row(items: Item[]): Item {
  return { xtype: "klor.container", cls: "gallery-row", items };
}

/** Each colour of the look, with text in the colour that is used on it. */
function colours(): Item {
  // These names are backgrounds for text in the colour `surface`; the ones in the next list carry
  // text in the colour `text`. A colour in the wrong list shows up as poor contrast, which axe can
  // report.
  const white = ["text", "muted", "accent", "danger", "warning", "good", "bar"];
  const ink = ["here", "page", "sunken", "accent-soft", "danger-soft", "warning-soft", "good-soft"];
  // Takes the text colour first and the background second, so that the result fits `map`.
  // `field("surface")("accent")` gives a tile named "accent" with the background `--accent` and
  // the text colour `--surface`.
  const field = (text: string) => (name: string) => ({
    xtype: "klor.label",
    cls: "gallery-colour",
    text: name,
    style: `background: var(--${name}); color: var(--${text})`,
  });
  return section("Colours", [row([...white.map(field("surface")), ...ink.map(field("text"))])]);
}

function fields(): Item {
  // Half the width puts two fields on a line, so the eight fields below make four pairs and their
  // order decides which ones are neighbours. `more` is spread last and may replace the width too.
  const half = (xtype: string, label: string, value: unknown, more: object = {}) =>
    ({ xtype, label, value, width: "50%", ...more }) as Item;
  const types = { options: ["Repair work", "Inspection"].map((text) => ({ label: text, value: text })) };
  // Shows the look of a missing entry without any checking: the class is set by hand, and
  // `autoSelect` is off so that the field keeps its placeholder instead of taking the first
  // option.
  const missing = { autoSelect: false, required: true, cls: "x-invalid", placeHolder: "--None--" };
  const items = [
    half("klor.field.text", "Order Status", "Open", { readOnly: true }),
    half("klor.field.text", "Account", "Northfield Dairy", { readOnly: true, cls: "klor-lookup-navigate" }),
    half("klor.field.picklist", "Order Type", "Repair work", types),
    half("klor.field.text", "City", "Kiel"),
    half("klor.field.picklist", "Order Type", "", { ...types, ...missing }),
    half("klor.field.text", "Visit Note", "Priority High", { disabled: true }),
    half("klor.field.checkbox", "Customer Down", "", { checked: true }),
    half("klor.field.text", "Case", "", { readOnly: true, emptyReadonlyTag: "Not Entered", cls: "klor-empty-editor" }),
  ];
  return section("Fields", items, { labelAlign: "top" });
}

/** Words and sentences that show a state. */
function states(): Item {
  // The sign is hidden from screen readers because the words next to it say the same. It is a
  // string of HTML, so the labels below take their `text` as markup; a text from a record would
  // have to be escaped before it is put there.
  const sign = (name: string, size = "") => `<span class="x-sign ${size} ${name}" aria-hidden="true"></span>`;
  const state = (kind: string, name: string, text: string): Item => ({
    xtype: "klor.label",
    cls: `x-state x-state-${kind}`,
    text: sign(name, "x-sign-small") + text,
  });
  // The text has its own span, so that it can be laid out as one block beside the sign, even when
  // it wraps.
  const notice = (name: string, text: string, cls = ""): Item => ({
    xtype: "klor.label",
    cls: `x-notice ${cls}`,
    text: `${sign(name)}<span>${text}</span>`,
  });
  return section("How things stand", [
    row([
      state("active", "icon-progress", "In Progress"),
      state("good", "icon-success", "2 Complete"),
      state("warning", "icon-warning", "Not Started"),
      state("danger", "icon-sync-error", "Conflict"),
    ]),
    notice("icon-warning", "Cannot drag multi-day event. Reschedule below."),
    notice("icon-error", "1 Issue Found", "x-notice-danger"),
  ]);
}

/** One type of field: empty, filled, read-only, disabled, and with more text than it has room for. */
function variants(xtype: string, label: string, value: unknown, more: object = {}): Item[] {
  // `more` goes into each of the four, so options and the like needn't be repeated. The empty one
  // gets no `value` at all, and because `more` follows its own settings, it can replace the
  // placeholder. "Price" becomes "Price, empty", "Price", "Price, read-only" and "Price,
  // disabled".
  const filled = { xtype, label, value, ...more };
  return [
    { xtype, label: `${label}, empty`, placeHolder: "Tap to fill in", required: true, ...more },
    filled,
    { ...filled, label: `${label}, read-only`, readOnly: true },
    { ...filled, label: `${label}, disabled`, disabled: true },
  ];
}

function buttons(): Item {
  // Buttons that show only an icon need an `ariaLabel`, or they have no name for a screen reader
  // and axe complains. The last menu button has no `menuItems`, to show what it looks like with
  // nothing to offer.
  return section("Buttons", [
    row([
      { xtype: "klor.button", text: "Save", cls: "x-main-button" },
      { xtype: "klor.button", text: "Cancel" },
      { xtype: "klor.button", text: "Conflicts", badgeText: "12" },
      { xtype: "klor.button", text: "Delete", iconCls: "icon-trashcan", cls: "x-danger-button" },
      { xtype: "klor.button", text: "Not now", disabled: true },
      { xtype: "klor.iconbutton", iconName: "fa-info", ariaLabel: "About" },
      { xtype: "klor.iconbutton", iconName: "icon-close", transparent: true, ariaLabel: "Close" },
      {
        xtype: "klor.menubutton",
        ariaLabel: "Menu",
        menuItems: [{ text: "Work orders" }, { text: "Calendar", badgeText: "3" }],
      },
      { xtype: "klor.contextmenubutton", menuItems: [{ text: "Save" }, { text: "Print the report" }] },
      { xtype: "klor.contextmenubutton", text: "No actions" },
    ]),
    row([
      { xtype: "klor.buttonset", pressedIndices: [1], items: [{ text: "Day" }, { text: "Week" }, { text: "Month" }] },
    ]),
    row([{ xtype: "klor.progressbar", width: 300, itemId: "progress" }]),
  ]);
}

/**
 * The values test more than length: the notes have a line break followed by markup, and the e-mail
 * address has an ampersand that must not be read as the start of an HTML entity.
 */
function texts(): Item {
  return section("Texts", [
    ...variants("klor.field.text", "Text", LONG),
    ...variants("klor.field.textarea", "Notes", `${LONG}\n${SCRIPT}`),
    { xtype: "klor.field.textareaextended", label: "Long notes", value: LONG.repeat(4) },
    ...variants("klor.field.email", "E-mail", "anna&bo@example.com"),
    { xtype: "klor.field.url", label: "Web page", value: "https://example.com/manuals/pump", readOnly: true },
    ...variants("klor.field.phone", "Telephone", "1234567890"),
    ...variants("klor.field.password", "Password", "secret"),
    { xtype: "klor.field.search", label: "Search", placeHolder: "Part, order or customer" },
    { xtype: "klor.field.autocompletefield", label: "Suggestions", searchFunc: suggest, searchFuncContext: {} },
  ]);
}

/**
 * Stands in for a search on a server, but calls `show` at once instead of later. The text may
 * occur anywhere in the order's number and its case counts: "0001" finds WO-00001 and WO-00010 to
 * WO-00019. Each result gets an `Id` made from its name, as the orders have none.
 */
function suggest(text: string, show: (found: Row[]) => void): void {
  show(ORDERS.filter(({ name }) => String(name).includes(text)).map((order) => ({ Id: order["name"], ...order })));
}

/**
 * "Out of range" starts with 12 although its maximum is 10, to show a value that the field itself
 * wouldn't allow.
 */
function numbers(): Item {
  return section("Numbers", [
    ...variants("klor.field.number", "Number", 1234567),
    ...variants("klor.field.currency", "Price", 1249.5),
    { xtype: "klor.field.number", label: "Out of range", value: 12, maxValue: 10 },
    { xtype: "klor.field.numberspinner", label: "Pieces", value: 3, minValue: 0 },
    { xtype: "klor.field.slider", label: "Fill level", value: 40 },
  ]);
}

/**
 * Fields that hold several values take them as one string with semicolons: "cleaned;tested" ticks
 * the first and the last of the three boxes. `autoSelect` is off for the single choice, so that
 * its empty variant stays empty.
 */
function choices(): Item {
  return section("Choices", [
    ...variants("klor.field.picklist", "Colour", "g", { options: COLOURS, autoSelect: false }),
    ...variants("klor.field.multipicklist", "Colours", "r;b", { options: COLOURS, clearButton: true }),
    ...variants("klor.field.lookup", "Customer", "Harbour Hotel"),
    { xtype: "klor.field.checkbox", label: "Customer informed", checked: true },
    { xtype: "klor.field.checkbox", label: "Checked, read-only", checked: true, readOnly: true },
    { xtype: "klor.field.checkbox", label: "Disabled", disabled: true },
    { xtype: "klor.field.toggle", label: "Follow-up needed", checked: true },
    {
      xtype: "klor.field.radiogroup",
      title: "Condition",
      value: "worn",
      items: ["good", "worn", "broken"].map((value) => ({ label: value, value })),
    },
    {
      xtype: "klor.field.checkboxgroup",
      title: "Done",
      value: "cleaned;tested",
      items: ["cleaned", "oiled", "tested"].map((value) => ({ label: value, value })),
    },
    { xtype: "klor.fileupload", label: "Photos" },
  ]);
}

/**
 * Months count from zero in the `Date` constructor, so `new Date(2026, 4, 4)` is the 4th of May,
 * the same day as in the two texts above it.
 */
function dates(): Item {
  return section("Dates", [
    ...variants("klor.field.datetime", "Start", "2026-05-04 07:30:00"),
    ...variants("klor.field.date", "Due", "2026-05-04"),
    { xtype: "klor.field.calendar", value: new Date(2026, 4, 4), margin: "8 16" },
  ]);
}

function rows(): Item {
  // The editable grid gets copies of three orders, so the added notes don't turn up in the other
  // lists that share `ORDERS`. None of its records has a `paid` field, so those boxes start
  // without a value. The empty grid is there for its `emptyText`.
  return section("Rows", [
    { xtype: "klor.grid", title: "Work orders", data: ORDERS, columns: COLUMNS, height: 320, striped: true },
    {
      xtype: "klor.grid",
      title: "Choose and edit",
      data: ORDERS.slice(0, 3).map((order) => ({ ...order, notes: LONG.repeat(2) })),
      mode: "MULTI",
      checkColumn: true,
      autoHeight: true,
      columns: [
        ...COLUMNS.slice(0, 1),
        { text: "Notes", dataIndex: "notes", flex: 2 },
        { text: "Hours", dataIndex: "hours", width: 120, widget: { ...HOURS, ariaLabel: "Hours" } },
        { text: "Paid", dataIndex: "paid", width: 80, widget: { xtype: "klor.field.checkbox", ariaLabel: "Paid" } },
      ],
    },
    {
      xtype: "klor.collapsiblegrid",
      title: "Folded",
      collapsible: true,
      collapsed: true,
      data: ORDERS.slice(0, 3),
      columns: COLUMNS,
    },
    {
      xtype: "klor.grid",
      title: "Nothing yet",
      data: [],
      columns: COLUMNS,
      height: 180,
      emptyText: "No records found",
    },
    Tree.create({ ariaLabel: "Devices", height: 220, root: DEVICES }),
    {
      xtype: "klor.list",
      ariaLabel: "Orders",
      data: ORDERS,
      itemTpl: "<b>{name}</b> {customer}",
      height: 260,
      flex: undefined,
    },
    { xtype: "klor.list", ariaLabel: "Customers", data: CUSTOMERS, indexBar: true, height: 420, flex: undefined },
  ]);
}

function panels(): Item {
  // One shape for tabs and carousel pages. The text is passed as `html`, which suits the fixed
  // words used here but not a text from a record.
  const card = (title: string, text: string): Item => ({ xtype: "klor.container", title, html: text, padding: 16 });
  return section("Panels", [
    {
      xtype: "klor.toolbar",
      title: "Product Lookup",
      ui: "klor-toolbar-grey",
      items: [
        { text: "Cancel", docked: "left" },
        { text: "Add Selected", docked: "right", cls: "x-main-button" },
      ],
    },
    { xtype: "klor.headerbar", leftItem: { xtype: "klor.button", text: "Back" }, centerItem: "Work order", height: 56 },
    {
      xtype: "klor.tabs",
      height: 160,
      items: [card("Details", "What is to be done"), card("History", "What was done")],
    },
    { xtype: "klor.accordionpanel", title: "Folded section", items: [{ xtype: "klor.label", text: "Inside" }] },
    {
      xtype: "klor.accordionpanel",
      title: "Open section",
      expanded: true,
      items: [{ xtype: "klor.label", text: "Inside" }],
    },
    { xtype: "klor.container", height: 140, items: [{ xtype: "klor.loadmask", message: "Loading..." }] },
    { xtype: "klor.carousel", height: 100, items: ["One", "Two", "Three"].map((text) => card(text, text)) },
  ]);
}

function popups(): Item {
  // The handlers run only on a tap, so no popup covers the page while it is checked or
  // photographed.
  const opener = (text: string, handler: () => void): Item => ({ xtype: "klor.button", text, handler });
  return section("Over the screen", [
    row([
      opener("Message", () => KLOR.Msg.alert({ title: "Sync", text: "All changes have reached the server." })),
      opener("Question", () => KLOR.Msg.confirm({ text: "Delete this line?" })),
      opener("Prompt", () => KLOR.Msg.prompt({ title: "Reason", text: "Why was the visit moved?" })),
      opener("Notice", () => KLOR.Msg.toast({ text: "Saved" })),
      opener("Dialog", () => KLOR.showDialog(section("Any component", []), { hideOnMaskTap: true })),
    ]),
  ]);
}

function signature(): Item {
  return section("Signature", [{ xtype: "klor.signature", height: 180, waterMarkText: "WO-00001  " }]);
}
