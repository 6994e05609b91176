/*
 * Opens documents in a real browser and checks both what the page shows and what is handed over
 * for storing. Each test gives openDocument a template and its records and gets back the engine
 * and the root. The shared device object links the steps: a test puts the next signature into it
 * before a tap, and reads the stored documents from it after finishing. Finished documents are
 * mostly parsed anew, so that the checks see elements and attributes as a later reader's browser
 * would.
 */
import { expect, it, vi } from "vitest";
import { page } from "vitest/browser";
import { KLOR } from "#lib/utils";
import { TdNodeProcessor } from "./engine/element-processors.ts";
import { enterAgain, entriesOf } from "./screens/entries.ts";
import { device, openDocument, PICTURE } from "./testing/document.ts";

const LINES = 500;

it("shows a large order although no place of the template is without a fault", async () => {
  // Each entry fails differently: a path that ends in a dot, an unknown function, an unknown
  // alias, arithmetic, an argument of the wrong kind and a call from outside the template's
  // language. Joined, they put all six failures into one place.
  const faults = [
    "{{$D.WO.Name.}}",
    "{{$F.NONE()}}",
    "{{$D.NONE.Name}}",
    "{{1 + 1}}",
    "{{$F.TOUPPER(5)}}",
    "{{stop()}}",
  ];
  const fault = faults.join("");
  // The prices run from 0 to 499, so their sum is 499 × 500 / 2 = 124750, which the scale of 2
  // prints as 124750.00.
  const records = Array.from({ length: LINES }, (_, index) => ({ Name: `Line ${index}`, Price: index }));
  const { root } = await openDocument({
    template: `<style>.t{color:red}${fault}</style>${fault}<div klor-data="${fault}">x</div><img klor-data="${faults[1]}">
      <img klor-data="{{$F.LOGO()}}"><img klor-data="{{$F.IMAGE('pump')}}"><img klor-data="{{$F.LOGO()}}">
      <h1>Order {{$D.WO.Name}}${fault}</h1><p>${fault}</p><table klor-data="${faults[1]}"></table>
      <table klor-data="{{$D.LINES}}"><thead><tr><th klor-data="{{Name}}">Part${fault}</th>
      <th klor-data="${fault}"></th><th></th><th klor-data="{{Price}}"></th></tr></thead></table>
      <p>Total {{$F.SUMOF($D.LINES,'Price')}}, {{$D.LINES.length}} lines</p>`,
    aliases: { WO: { records: { Name: "WO-1" } }, LINES: { records, fields: [{ name: "Price", scale: 2 }] } },
  });
  const page = root.querySelector<HTMLElement>("#document_page")!;
  expect(page.hidden).toBe(false);
  expect(page.querySelector("h1")!.textContent).toBe("Order WO-1");
  const rows = [...page.querySelectorAll("tbody tr")].map((row) => [...row.children].map((cell) => cell.textContent));
  // The head has four columns, and the faulty and the empty one must stay as blank cells. Without
  // them the price would move under another heading.
  expect([rows.length, rows[0], rows.at(-1)]).toEqual([LINES, ["Line 0", "", "", "0"], ["Line 499", "", "", "499"]]);
  const [rules, ...texts] = page.textContent.split(/\s{2,}/);
  // The first piece is the notice followed directly by the style's text. NONE stands there once,
  // although a function and an alias of that name are both missing, and the faults leave nothing
  // behind in the rule.
  expect([rules, texts.at(-1)]).toEqual([expect.stringMatching(/: NONE.t{color:red}$/), "Total 124750.00, 500 lines"]);
  const images = () => [...page.querySelectorAll("img[src]")].map((image) => image.getAttribute("klor-data"));
  // Pictures arrive after the text, hence the polling. The one with the unknown function never
  // gets a source and isn't listed.
  await expect.poll(images).toEqual(["LOGO", "pump", "LOGO"]);
});

it("says what can't be shown, also to those who read the signed document, and prints no total of them", async () => {
  const { engine } = await openDocument({
    template: `<table klor-data="{{$D.PARTS}}"><thead><tr><th klor-data="{{Name}}">Part</th></tr></thead></table>{{$F.CHECKLIST()}}
      <p>Total: {{$F.LNUMBER($F.SUMOF($D.PARTS,'Price'),2)}}</p><p>Labour: {{$F.SUMOF($D.LABOUR,'Price')}}</p>{{$D.WO.Name}}`,
    aliases: { PARTS: {}, LABOUR: { records: [] }, TRAVEL: {} },
  });
  const notice = "This can't be shown until the office changes it: PARTS, TRAVEL, CHECKLIST, WO";
  // An alias without records is unknown, but an empty list is known to be empty: the total of
  // PARTS stays blank, while LABOUR adds up to 0. TRAVEL is named although the template never uses
  // it.
  expect(engine.text.split(/\s{2,}/)).toEqual([`${notice}Part`, "Total: Labour: 0"]);
  engine.handleFinalizeButtonClick();
  expect(device.finished[0]!.htmlContent).toContain(notice);
});

it("keeps how rich text looks and its links, and nothing in it that runs or loads", async () => {
  const unsafe = [
    "<script>stop()</script><svg onload=stop()><a xlink:href=javascript:stop()>a</a></svg><iframe srcdoc='x'></iframe>",
    `<img src=x onerror=stop()><img src="https://else.where/pump.png" alt="Worn pump &lt;a>"><img src="${PICTURE}">`,
    '<a href="javascript:stop()" onclick="stop()">b</a><form action="//else.where"><input formaction="//else.where"></form>',
    '<p style="color:red;background:u\\<!--72l(//else.where" onclick="KLOR.navigateTo(1);(event);">c</p><base href="//else.where">',
    "<style>@import '//else.where';</style><o:p>d</o:p><!-- https://else.where -->",
    '<a href="https://pay.example/1" target="_top">e</a>',
  ].join("");
  // Full of angle brackets that only look like tags, which an HTML parser would swallow. Every
  // place has to show it letter for letter.
  const plain = "Schmidt&Co; R&D: flow<min, press <Enter>, ask Jan <jan@farm.example>, p<p min -> new pump";
  const trap = "{{$F.SIGNATURE('','','true')}}"; // nobody could ever sign this
  const records = [
    {
      Plain: plain,
      Note: unsafe + trap,
      Address: "//else.where/pixel.png",
      Rule: "red}<</STYLE><img src=x onerror=stop()></style><img src=x onerror=stop()>@import '//else.where';b{",
    },
  ];
  const { engine } = await openDocument({
    template: `<style>u{background:url({{$D.WO.Address}})}i{color:{{$D.WO.Rule}}</style><div klor-data="{{$D.WO.Note}}"></div><p>{{$D.WO.Note}}</p>
      <table klor-data="{{$D.LINES}}"><thead><tr><th klor-data="{{Note}}">Note</th><th klor-data="{{Plain}}"></th>
      <th klor-data="<b>{{$D.LINES.Plain}}</b>"></th></tr></thead></table><div class="plain" klor-data="<b>{{$D.WO.Plain}}</b>"></div>`,
    aliases: { WO: { records: records[0]! }, LINES: { records } },
  });
  expect(engine.__signaturesPending.isPending()).toBe(false);
  engine.handleFinalizeButtonClick();
  const { htmlContent } = device.finished[0]!;
  const finished = new DOMParser().parseFromString(htmlContent, "text/html");
  const attributes = [...finished.querySelectorAll("*")].flatMap((element) => [...element.attributes]);
  expect(finished.querySelectorAll("script, svg, iframe, form, base").length).toBe(0);
  // Name and value are joined, so one pattern finds event handlers by the start of the name and
  // the other words in either part. The browser doesn't act on klor-data, so it isn't judged.
  const running = attributes.filter(
    ({ name, value }) => name !== "klor-data" && /^on|else\.where|javascript/.test(name + value),
  );
  expect(running).toEqual([]);
  expect([...finished.querySelectorAll("style")].map(({ textContent }) => textContent).join()).not.toMatch(
    /@import|url/,
  );
  expect([...finished.images].filter(({ src }) => src).map(({ src }) => src)).toEqual([PICTURE, PICTURE]);
  // What is left of the note, in order: the remote picture's alternative text, then b, c, d and e
  // without what ran or loaded around them. The letter inside the svg is gone with it, and the
  // trap is mere text instead of a place to sign.
  expect(finished.querySelector("div")!.textContent).toBe(`Worn pump <a>bcde${trap}`);
  const links = [...finished.links].map(({ href, target }) => `${href} ${target}`);
  // The other link has lost its address and no longer counts as one. This one opens in a new
  // window instead of replacing the page.
  expect(new Set(links)).toEqual(new Set(["https://pay.example/1 _blank"]));
  expect(finished.querySelector<HTMLElement>("div p")!.style.color).toBe("red");
  const plainTexts = [...finished.querySelectorAll("td:not(:first-child), .plain > b")].map(
    ({ textContent }) => textContent,
  );
  // Two cells of the table and the div below it, the last two of these three with the template's
  // own bold around the text.
  expect(plainTexts).toEqual([plain, plain, plain]);
  expect(finished.querySelector("body > p")!.textContent).toBe(unsafe + trap); // a plain place shows the markup itself
});

/**
 * Has the same id and key as the real place for Customer, whose name is joined with the id
 * test_root.
 */
const PLACE = `<div id="Customertest_root" signature-name="Customertest_root"
  onclick="KLOR.handleOutputDocSignatureButtonClicktest_root(event);">130.00</div>`;

/**
 * Its white padding would reach 150 pixels up and 600 to the right, over whatever stands there.
 */
const WIDE = '<b style="padding:150px 600px 0 0;background:#fff">130.00</b><hr>';

// Each row names a property and gives a record's text that would cover, move or imitate other
// parts of the document if it were taken as it is.
it.each([
  ["position", '<b style="position:fixed;inset:0;background:#fff">Total: 130.00</b>'],
  ["negative margin", `<p style="margin:-60px 0 0">${"\u2588<br>".repeat(9)}</p>`],
  ["padding within a line", '<b style="padding:90px 0;background:#fff">130.00</b>'],
  ["large letters", '<span style="font-size:90px">130</span>'],
  ["words in place of bullets", `<ul><li style='list-style-type:"${"\u2588".repeat(60)}"'>Seal</li></ul>`],
  ["width and direction", '<div dir="rtl"><p style="width:900px">130.00</p></div>'],
  ["unbroken line", `<b style="white-space:nowrap">${"130.00 ".repeat(60)}</b>`],
  ["item of another list", '<li style="width:900px">130.00</li>'],
  ["link within a link", '<a style="font-size:300px">130</a>'],
  ["closing tags", "</li></ul></p></td></table><td><s>"],
  ["end of an attribute", `<i title='" style=;position:fixed;inset:0;background:#fff'>130.00</i>`],
  ["class of the template", '<b class="stamp">130.00</b><footer>130.00</footer>'],
  ["imitated place to sign", `klor-signature-start${PLACE}klor-signature-end`],
  ["marks around a part", `klor-signature-start${WIDE}klor-signature-end`],
  ["item within an item", `<li><menu><li>Seal</li></menu></li>${WIDE}`],
  ["rules of its own", "red}h1,p{position:fixed;inset:0;background:#fff}b{"],
  ["style of its own", "red;position:fixed;inset:0;background:#fff"],
])("keeps a record's text in its place, whatever its %s", async (_, Note) => {
  const total = '<b class="total">Total</b>';
  // The record's text lies two levels deep here: this question is written as JSON into a field of
  // the checklist, which is JSON itself.
  const question = { question: { questionID: "Q", question: Note } };
  const fields = [{ fieldDetail: { ZAVAZ__QuestionInfoJSON__c: JSON.stringify(question) } }];
  const checklist = JSON.stringify({ page: { header: { sections: [{ sectionDetail: {}, fields }] } } });
  const { engine, root } = await openDocument({
    template: `<style>i{color:{{$D.WO.Note}}}</style><style>.stamp,footer{position:fixed;inset:0}table{table-layout:fixed;width:600px;line-height:16px}
      button{height:auto!important}</style><h1>${total}</h1>
      <table><tr><td>${total}</td><td><div klor-data="<a>{{$D.WO.Note}}</a>"></div></td><td>${total}</td></tr></table>
      <div klor-data='<ul title="{{$D.WO.Note}}" style="color:{{$D.WO.Note}}"><li>{{$D.WO.Note}}</li></ul>${total}'></div>
      <div klor-data="{{$F.FORMAT('<p>{0}</p>',$F.SNUMBER($D.WO,'Note'))}}{{$F.CHECKLIST('{}',$D.WO.Checklist)}}"></div>
      <table klor-data="{{$D.LINES}}"><thead><tr><th klor-data="{{Note}}">Part</th></tr></thead></table>
      <div>{{$D.WO.Note}} {{$F.SIGNATURE('Customer',$D.WO.Note)}} ${total}</div><p>{{$D.WO.Note}}</p>`,
    aliases: { WO: { records: { Note, Checklist: checklist } }, LINES: { records: [{ Note }] } },
  });
  // The one match is the place that the template asks for. An imitated one in the record must lose
  // both its key and its handler.
  expect(root.querySelectorAll("[signature-name], [onclick]").length).toBe(1);
  engine.handleFinalizeButtonClick();
  const paper = Object.assign(document.createElement("main"), { innerHTML: device.finished[0]!.htmlContent });
  // The screen and the finished document are laid out separately, so a text could stay in its
  // place in one and not in the other.
  for (const shown of [root, paper]) {
    document.body.replaceChildren(shown);
    const totals = [...shown.querySelectorAll(".total")];
    // A stray closing tag in the record would end the template's elements early and leave one of
    // the five totals with another parent.
    expect(totals.map(({ parentElement }) => parentElement!.localName)).toEqual(["h1", "td", "td", "div", "div"]);
    for (const element of totals) {
      // The lookup by point below only sees what is inside the window. It returns all elements at
      // the middle of the total, and the total and its ancestors contain it, so whatever remains
      // after the filter lies over or under it.
      element.scrollIntoView({ block: "center" });
      const { x, y, width, height } = element.getBoundingClientRect();
      const there = document.elementsFromPoint(x + width / 2, y + height / 2);
      expect(there.filter((other) => !other.contains(element))).toEqual([]);
    }
  }
});

// Where a row has a second text, that is how the first should look: the font size of 24px and the
// list's padding, for instance, are not kept, but the red is. A row with one text expects it
// unchanged.
it.each([
  [
    `<p style="color: red; text-align: center; margin: 0cm 0cm 8pt;">Seal <font size="2" color="#ff0000">changed</font></p>
    <table border="1" width="600"><tbody><tr><td style="border: 1px solid red; padding: 4px; background-color: yellow;">9</td></tr></tbody></table>
    <span style="display: none;">internal</span><img src="${PICTURE}" style="max-width: 100%; height: 20px;" alt="">`,
  ],
  [`<b>Seal</b> <mark>changed</mark>, H<sub>2</sub>O<br>again <img src="${PICTURE}" width="30" height="30" alt="">`],
  [
    '<font size="5">Seal</font> <span style="font: 24px serif; color: red">changed</span>',
    "<font>Seal</font> <span style='color: red'>changed</span>",
  ],
  [
    '<h2>Work</h2><ol><li>Seal<ul><li>changed</li></ul></li></ol><p dir="rtl">תיקון <a href="#a">12</a></p><blockquote>Done</blockquote>',
  ],
  [
    '<ol start="9" style="padding-left: 18px"><li>Seal</li><li>Hose</li></ol>',
    "<ol start='9'><li>Seal</li><li>Hose</li></ol>",
  ],
])(
  "shows ordinary rich text where it was written, and as it was if it doesn't stand in a line: %s",
  async (rich, shown = rich) => {
    // Shows the text alone and behind other words, and reduces each element to its name, text,
    // rectangle and colors. Two results are equal only if both pages are laid out alike.
    const looksOf = async (text: string) => {
      const { root } = await openDocument({
        template: `<style>section, span { color: blue }</style><div klor-data="${text}"></div><div klor-data="Note: ${text}"></div>`,
        aliases: { WO: { records: { Rich: rich } } },
      });
      return [...root.querySelectorAll("[klor-data] :not([style^='all: unset'])")].map((element) => {
        const { color, font, border, backgroundColor } = getComputedStyle(element);
        const look = [color, font, border, backgroundColor].join("; ");
        return [element.localName, element.textContent, element.getBoundingClientRect().toJSON(), look];
      });
    };
    // The same text comes once from a record and once from the template itself, where its quotes
    // are escaped to survive inside the attribute.
    expect(await looksOf("{{$D.WO.Rich}}")).toEqual(await looksOf(shown.replaceAll('"', "&quot;")));
  },
);

it("leaves the template's own markup as it is", async () => {
  const own = '<div class="stamp" id="paid" style="position:relative;top:-2px">Paid R&amp;D</div>';
  const { root } = await openDocument({
    template: `<div klor-data='{{$F.FORMAT("${own.replaceAll('"', '\\"').replace("R&amp;D", "{0}")}",$D.WO.Name)}}'></div>`,
    aliases: { WO: { records: { Name: "R&D" } } },
  });
  // Equal to the letter: class, id and position stay because the template wrote them, while the
  // record's R&D goes in as text and reads back with its ampersand escaped.
  expect(root.querySelector("[klor-data]")!.innerHTML).toBe(own);
});

it("shows whatever the office puts into a template, runs nothing, and hands in what people enter there", async () => {
  // Browsers drop a line break inside an address, so the split word in this link would still run
  // as a script.
  const logo = `<svg viewBox="0 0 9 9" onload="stop()"><title>Logo</title><style>.ring{stroke:red}</style><script>stop()</script>
    <a xlink:href="java\nscript:stop()"><circle class="ring" r="4" fill="url(#shade)"/></a></svg>`;
  const { engine, root } = await openDocument({
    template: `<style>h1{background:url(https://office.invalid/back.png)}</style><base href="//else.where"><script>stop()</script>
      <iframe src="//else.where"></iframe>${logo}<img src="https://office.invalid/logo.png" onerror="stop()">
      <form action="//else.where"><select><option selected>Open</option><option>Repaired</option></select>
      <textarea placeholder="Remarks">None ${"so far".repeat(9)}</textarea></form><div contenteditable>Write here</div>`,
  });
  // These assignments change only the state of the fields and not their attributes, so copying the
  // markup alone would lose them.
  root.querySelector("select")!.value = "Repaired";
  root.querySelector("textarea")!.value = "Seal <b>\nchanged";
  root.querySelector("[contenteditable]")!.textContent = "By hand";
  engine.handleFinalizeButtonClick();
  const finished = new DOMParser().parseFromString(device.finished[0]!.htmlContent, "text/html");
  expect(finished.querySelector("select")!.value).toBe("Repaired");
  expect(finished.querySelector("textarea")!.value).toBe("Seal <b>\nchanged");
  expect(finished.querySelector("[contenteditable]")!.textContent).toBe("By hand");
  expect(finished.querySelector("svg circle")!.getAttribute("fill")).toBe("url(#shade)");
  expect(finished.images[0]!.src).toBe("https://office.invalid/logo.png");
  // The template may load pictures from elsewhere, which a record's text may not.
  expect(finished.querySelector("style")!.textContent).toContain("https://office.invalid/back.png");
  expect(device.finished[0]!.htmlContent).not.toMatch(/stop|else\.where|<form/);
});

it("fills texts wherever the template has them, and never with a record's markup", async () => {
  // Closes the very elements whose content the browser reads as raw text. Inserted without
  // escaping, it would end them and create the picture.
  const Note = "</textarea></xmp><img src=x onerror=stop()>\nSeal changed";
  const place = "{{$D.WO.Name}}";
  const { engine, root } = await openDocument({
    template: `<label>${place} <input value="${place}" placeholder="${place}" id="${place}"></label><center>${place}</center><a href="https://office.invalid">${place}</a>
      <div klor-data="<input value='${place}'>"></div><svg><text>${place}</text></svg><select><option>${place}</option></select><xmp>{{$D.WO.Note}}</xmp>
      <textarea>{{$D.WO.Note}}{{$F.SIGNATURE('Customer','','true')}}</textarea><textarea>{{$D.WO.Lines}}</textarea>`,
    aliases: { WO: { records: { Name: "WO-1", Note, Lines: "Seal\nHose" } } },
  });
  const texts = [...root.querySelectorAll("label, center, a, text, option")].map(({ textContent }) =>
    textContent.trim(),
  );
  expect(texts).toEqual(["WO-1", "WO-1", "WO-1", "WO-1", "WO-1"]);
  const fields = [...root.querySelectorAll<HTMLInputElement>("#document_page input")];
  // Value and placeholder are filled, but an id keeps the expression as written. The second field
  // comes from markup inside klor-data and has neither of the other two.
  expect(fields.map(({ value, placeholder, id }) => [value, placeholder, id])).toEqual([
    ["WO-1", "WO-1", place],
    ["WO-1", "", ""],
  ]);
  expect(engine.text.endsWith("WO-1".repeat(3))).toBe(true); // a signature is valid only for what stands there, too
  expect(engine.__signaturesPending.isPending()).toBe(false); // nobody can sign within a text field
  engine.handleFinalizeButtonClick();
  const finished = new DOMParser().parseFromString(device.finished[0]!.htmlContent, "text/html");
  expect([...finished.querySelectorAll("textarea")].map(({ value }) => value)).toEqual([Note, "Seal\nHose"]);
  expect(finished.querySelector("img")).toBeNull();
});

it("enters again what was entered, unless the document has other places for it by now", async () => {
  const fields = `<div contenteditable>Write <i>here</i></div><input><input type="checkbox" checked><input type="radio" name="a" checked>
    <input type="radio" name="a"><select><option>Open</option><option>Repaired</option></select>
    <select multiple><option selected>Oil</option><option>Filter</option></select><textarea></textarea>`;
  const open = async (template: string) => (await openDocument({ template })).root.querySelector("#document_page")!;
  const page = await open(fields);
  const untouched = entriesOf(page);
  page.querySelector("i")!.textContent = "& <there>";
  // Turns each box and radio button into the opposite of what the template sets, as the next line
  // does with the options, so that no field keeps its initial state.
  for (const field of page.querySelectorAll("input")) field.checked = !field.defaultChecked;
  for (const field of page.querySelectorAll("option")) field.selected = !field.defaultSelected;
  for (const field of page.querySelectorAll<HTMLInputElement>("input, textarea")) field.value = "Two\nseals";
  const entries = entriesOf(page)!;
  // An entry equal to its earlier state would mean that the change to that field isn't recorded.
  expect(entries.filter((entry, index) => entry === untouched![index])).toEqual([]);
  const reopened = await open(fields);
  expect(enterAgain(reopened, entries)).toBe(true);
  expect(entriesOf(reopened)).toEqual(entries);
  expect(enterAgain(await open(`${fields}<input>`), entries)).toBe(false);
  const changed = await open('<div contenteditable>New customer</div><input value="New phone"><textarea></textarea>');
  enterAgain(changed, ["Customer", "Phone", "Two seals"], ["Customer", "Phone", ""]); // the office has changed the order
  // The last argument tells what stood there before anybody wrote. Customer and Phone equal it, so
  // nobody entered them and the office's new texts stay. Two seals differs from the empty text and
  // is entered again.
  expect(entriesOf(changed)).toEqual(["New customer", "New phone", "Two seals"]);
});

it("tells which pictures are out of reach, and shows the device's own in the place of such a one", async () => {
  // Claims to be a PNG but holds none, so loading fails without any network.
  const missing = 'src="data:image/png,none"';
  const { root } = await openDocument({ template: `<img ${missing}><img ${missing} klor-data="{{$F.LOGO()}}">` });
  const found = () => [...root.querySelectorAll("img:not([data-missing])")].map((image) => image.getAttribute("src"));
  await expect.poll(found).toEqual([PICTURE]);
});

it("shows the picture that a condition chooses, and styles each part by its own rules", async () => {
  const { root } = await openDocument({
    template: `<img klor-data="{{$F.IF('true',$F.IMAGE('passed'),$F.IMAGE('failed'))}}">
      <img klor-data="{{$F.IF('false',$F.IMAGE('passed'),$F.LOGO())}}"><img klor-data="{{$F.IF('false',$F.LOGO(),'')}}">
      <style>.a{color:{{$D.WO.Color}}}</style><style>.b{color:blue}</style>`,
    aliases: { WO: { records: { Color: "red" } } },
  });
  const shown = () => [...root.querySelectorAll("img[src]")].map((image) => image.getAttribute("klor-data"));
  // The third condition chooses the empty text, so its picture gets no source.
  await expect.poll(shown).toEqual(["passed", "LOGO"]);
  const rules = [...root.querySelectorAll("style")].map(({ textContent }) => textContent);
  expect(rules).toEqual([".a{color:red}", ".b{color:blue}"]);
});

it("keeps the lines in which somebody wrote a text, and not those of the template", async () => {
  const note = "Seal changed\r\nFilter cleaned";
  const notes = [note, "Seal &amp; hose\nchanged", "<b>Rich</b>\ntext"];
  const { root } = await openDocument({
    template: `<p>Work:\n{{$D.WO.Note}}</p><div klor-data="{{$D.WO.Note}}"></div><table><tr><td klor-data="{{$D.WO.Note}}"></td></tr></table>
      <table klor-data="{{$D.LINES}}"><thead><tr><th klor-data="{{Note}}"></th></tr></thead></table>`,
    aliases: { WO: { records: { Note: note } }, LINES: { records: notes.map((Note) => ({ Note })) } },
  });
  const shown = [...root.querySelectorAll("p, div[klor-data], td")].map(({ innerHTML }) => innerHTML);
  const lines = "Seal changed<br>Filter cleaned";
  // Windows line ends become a single break, and the template's own line end after Work stays a
  // plain one. An entity alone doesn't make a text rich, so its lines are kept as well. With a tag
  // it counts as markup, where a line end means no more than a blank.
  expect(shown).toEqual([`Work:\n${lines}`, lines, lines, lines, "Seal &amp; hose<br>changed", "<b>Rich</b>\ntext"]);
});

it("lets no plain text tower over the line above", async () => {
  const totalAbove = async (Note: string) => {
    const { root } = await openDocument({
      template: "<p><b>Total: 530</b></p><p>{{$D.WO.Note}}</p>",
      aliases: { WO: { records: { Note } } },
    });
    return page.screenshot({ element: root.querySelector("b")!, base64: true, save: false });
  };
  // Ninety accents pile up on one letter and would be painted over the total. Layout doesn't
  // reveal that, so the pixels are compared.
  expect(await totalAbove(`x${"\u0301".repeat(90)}`)).toEqual(await totalAbove("x"));
});

// Hebrew letters and invisible direction marks, as plain text, within markup, behind a line end
// and as an entity. Left open, they would reverse what follows them.
it.each([
  "x\u202e",
  "x\u2069\u202d",
  "x\u2067",
  "תיקון",
  "<b>תיקון</b>",
  "x\n\u202e",
  "x\u0085\u202e",
  "x&#8238;",
  "<b>x</b>\u2069\u202e",
  "x\u200f",
])("has an amount beside a record's text be read from the left: %j", async (Note) => {
  const { root } = await openDocument({
    template: `<p>{{$D.WO.Note}} <i>530.00</i> <i>12</i></p><div klor-data="{{$D.WO.Note}} <i>530.00</i> <i>12</i>"></div>
      <textarea>{{$D.WO.Note}}</textarea>`,
    aliases: { WO: { records: { Note } } },
  });
  for (const line of root.querySelectorAll("p, [klor-data]")) {
    const [amount, pieces] = Array.from(line.querySelectorAll("i"), (part) => part.getBoundingClientRect());
    // A precision of -1 accepts a difference below 5, so the gap has to lie between 0 and 10
    // pixels. If 12 stood to the left of 530.00, it would be negative.
    expect(pieces!.left - amount!.right).toBeCloseTo(5, -1); // a blank
  }
  expect(root.querySelector("textarea")!.value).not.toMatch(/[\u2068\u2069]/); // people would hand in what they can't see
});

const LINK = `https://maps.example/?place=${"aB3".repeat(60)}`;

it.each([
  ["link", LINK],
  ["rich link", `<a href="${LINK}">${LINK}</a>`],
  ["words that protected blanks join", "Seal\u00a0".repeat(60)],
  ["drawn line", "─".repeat(900)],
  ["width", `<p style="width:2000px">${"Pump stopped ".repeat(60)}</p>`],
  ["photo", `<p><img src="${PICTURE}" width="2000" height="1000"></p>`],
  ["log", `<pre>${"Pump stopped ".repeat(60)}</pre>`],
  [
    "spreadsheet",
    `<table width="1100"><tr>${'<td nowrap style="white-space:nowrap">Unit price</td>'.repeat(12)}</tr></table>`,
  ],
])("fits the paper and narrow columns, and shows all of a record's text: %s", async (_, Note) => {
  const { root } = await openDocument({
    template: `<style>i{background:url(data:image/png;base64,${"aB3".repeat(60)})}</style>
      <table><tr><td><div klor-data="{{$D.WO.Note}}"></div></td></tr></table><div style="width:400px" klor-data="{{$D.WO.Note}}"></div>`,
    aliases: { WO: { records: { Note } } },
  });
  // Makes the page as narrow as its content allows, so a text that can't break would push it past
  // the limit.
  (root as HTMLElement).style.width = "min-content";
  expect(root.getBoundingClientRect().width).toBeLessThan(700);
  const column = root.querySelector("#document_page > div")!;
  const ends = Array.from(column.querySelectorAll("img, p, pre, td"), (part) => part.getBoundingClientRect().right);
  // One pixel is allowed for rounding. The 0 above covers texts that bring no elements of their
  // own.
  expect(Math.max(...ends, 0)).toBeLessThan(column.getBoundingClientRect().right + 1);
  expect(column.textContent).toBe(Note.replace(/<[^>]*>/g, ""));
  // The address in the rule is as long as the unbroken texts, but an element put in to break it
  // would spoil the style.
  expect(root.querySelector("style")!.childElementCount).toBe(0);
});

it("puts a table's total behind its lines, wherever the template writes it", async () => {
  const { root } = await openDocument({
    template: `<table klor-data="{{$D.LINES}}"><thead><tr><th klor-data="{{Name}}">Part</th></tr></thead>
      <tfoot><tr><td>Total</td></tr></tfoot></table>`,
    aliases: { LINES: { records: [{ Name: "Seal" }] } },
  });
  expect([...root.querySelectorAll("tr")].map(({ textContent }) => textContent)).toEqual(["Part", "Seal", "Total"]);
});

it("understands what a word processor leaves in a template", async () => {
  const { root } = await openDocument({
    template: `<style><!-- p { color: red } --></style><p>{{$D.WO.<!-- checked -->Name}} {{$D.<o:p></o:p>WO.Name}}</p>`,
    aliases: { WO: { records: { Name: "WO-1" } } },
  });
  const text = root.querySelector("p")!;
  // The red shows that the comment marks around the rule don't disable it, and both names are
  // found despite what stands inside the expressions.
  expect([text.textContent, getComputedStyle(text).color]).toEqual(["WO-1 WO-1", "rgb(255, 0, 0)"]);
});

it("is finished once everybody has signed who must, and only once", async () => {
  const failures: string[] = [];
  // Only Customer and Chief hold the document up. Line and Helper are optional, Nobody belongs to
  // the branch that isn't chosen, and Owner stands in a part that the style hides.
  const { engine, root } = await openDocument({
    template: `<p>{{$F.SIGNATURE('Customer','Sign here','true')}} and so on</p>
      <table><tr><td klor-data="{{$F.SIGNATURE('Chief','Chief','TRUE','300','90')}}"></td></tr></table>
      <table klor-data="{{$D.LINES}}"><thead><tr><th klor-data="{{$F.SIGNATURE($D.LINES.Id)}}"></th></tr></thead></table>
      <p>{{$F.SIGNATURE('Helper')}} {{$F.IF('false',$F.SIGNATURE('Nobody','','true'),'')}}</p>
      <style>.owner { display: {{$F.IF('false','block','none')}} }</style>
      <p><input type="checkbox">Accepted <input type="checkbox" checked>Complaints <input></p>
      <div class="owner"><p>{{$F.SIGNATURE('Owner','','true')}}</p></div><p>Your copy: {{$F.SIGNATURE('Customer')}}</p>`,
    aliases: { LINES: { records: [{ Id: "Line" }] } },
    requestFailed: { handler: (message) => failures.push(message) },
  });
  const finish = root.querySelector<HTMLInputElement>("#klor_finalize")!;
  // Taps the first place of that name and tells whether Done is still locked. Without a path, the
  // tap removes the signature. The timeout lets the asynchronous answer arrive first.
  const sign = async (name: string, path?: string) => {
    device.signature = { path, width: "300px", height: "90px" };
    root.querySelector<HTMLElement>(`[signature-name="${name}test_root"]`)!.click();
    await new Promise((resolve) => setTimeout(resolve));
    return finish.disabled;
  };
  expect(finish.disabled).toBe(true);
  expect(await sign("Customer", "files/first.png")).toBe(true);
  expect(await sign("Chief", "files/chief.png")).toBe(false);
  expect(await sign("Customer")).toBe(true); // wiped out again
  expect(await sign("Customer", "files/second.png")).toBe(false);

  for (const box of root.querySelectorAll<HTMLElement>("[type=checkbox]")) box.click();
  root.querySelector<HTMLInputElement>("input:not([type])")!.value = "None";
  finish.click();
  finish.click();
  const [document_] = device.finished;
  expect(device.finished.length).toBe(1);
  const finished = new DOMParser().parseFromString(document_!.htmlContent, "text/html");
  const pictures = [...finished.images].map((image) => [image.getAttribute("klor-data"), image.style.width]);
  // Both places for Customer share one key, so a single signature fills the two, and the later
  // picture has replaced the first.
  expect(pictures).toEqual([
    ["second.png", "300px"],
    ["chief.png", "300px"],
    ["second.png", "300px"],
  ]);
  const titles = [...finished.images].map(({ nextElementSibling: title }) => title!.textContent);
  expect(titles).toEqual(["Sign here", "Chief", "Customer"]);
  expect(finished.querySelector("button, [onclick]")).toBeNull();
  expect(finished.body.textContent).not.toContain("Helper"); // who hasn't signed
  const entries = [...finished.querySelectorAll("input")].map(({ checked, value }) => checked || value);
  // Each box was clicked once: the first is now checked, and the second no longer is, so its
  // default value "on" shows instead.
  expect(entries).toEqual([true, "on", "None"]);
  expect(finished.body.textContent).not.toContain("klor");

  document_!.requestFailed!.handler("The disk is full");
  finish.click();
  // The failure has opened the document again, so the next click hands it over a second time with
  // its signatures intact.
  expect([device.finished.length, failures]).toEqual([2, ["The disk is full"]]);
  expect(engine.__signaturesPending.isPending()).toBe(false);
});

it("waits for signatures also on another module's screen, even if part of the document can't be filled", async () => {
  // Fails for a single cell, after which the spy calls the real method again and later tests
  // aren't affected.
  vi.spyOn(TdNodeProcessor.prototype, "process").mockImplementationOnce(() => {
    throw new Error("no map here");
  });
  const { engine } = await openDocument({
    template: `<table><tr><td klor-data="{{$D.WO.Map}}"></td></tr></table><p>{{$F.SIGNATURE('Customer','','true')}}</p>`,
    container: { innerElement: document.createElement("div") },
  });
  expect(engine.__signaturesPending.isPending()).toBe(true);
  expect(engine.getRoot().querySelectorAll("[signature-name]").length).toBe(1);
});

it("lets somebody sign by the first tap, also when the browser counts an earlier one elsewhere with it", async () => {
  const { engine, root } = await openDocument({ template: "<p>{{$F.SIGNATURE('Customer','','true')}}</p>" });
  device.signature = { path: "files/first.png", width: "300px", height: "90px" };
  // A detail of 2 marks the second click of a double click, which the browser also counts when the
  // first hit something else.
  const tap = new MouseEvent("click", { bubbles: true, detail: 2 });
  root.querySelector("[signature-name=Customertest_root]")!.dispatchEvent(tap);
  await expect.poll(() => engine.__signaturesPending.isPending()).toBe(false);
});

it("takes one of several answers, also from a customer who changes their mind", async () => {
  const { engine, root } = await openDocument({
    template: `<input type="radio" name="content" id="yes"><label for="yes">Yes</label>
      <input type="radio" name="content" id="no"><label for="no">No</label><img name="body">`,
  });
  root.querySelector<HTMLElement>("#no")!.click();
  root.querySelector<HTMLElement>("#yes + label")!.click();
  engine.handleFinalizeButtonClick();
  const finished = new DOMParser().parseFromString(device.finished[0]!.htmlContent, "text/html");
  // Clicks move only the state of the buttons, so the attribute has to be written for the last
  // choice and for no other.
  expect([...finished.querySelectorAll("[checked]")].map(({ id }) => id)).toEqual(["yes"]);
  expect(root.querySelector("img")!.name).toBe(""); // it would stand for the document's own body
});

it("sends a draft when its pictures have come, and lets people go on signing", async () => {
  const client = KLOR.getClient();
  client.addApplicationParameter("allow-draft", true);
  const removeSignatureButtons = { handler: vi.fn() };
  const { engine, root } = await openDocument({
    template: `<img klor-data="{{$F.LOGO()}}"><p>{{$F.SIGNATURE('Customer','','true')}}</p>`,
    removeSignatureButtons,
  });
  // Taken back as soon as the document is open, so that later tests don't get a draft button.
  client.addApplicationParameter("allow-draft", undefined);
  const sent = new Promise<string>((resolve) => {
    engine.getEventBus().bind("DPXOPDOCDELIVERY.SUBMIT_DOCUMENT", ({ data }) => {
      resolve((data as { request: { document: string } }).request.document);
    });
  });
  root.querySelector<HTMLElement>("#klor_draft")!.click();
  // The click comes right after opening, so the logo is in the draft only if sending waits for it.
  expect(await sent).toContain(PICTURE);
  expect(removeSignatureButtons.handler).not.toHaveBeenCalled();
});

it("says that there is no template, and never mixes two documents", async () => {
  const innerElement = Object.assign(document.createElement("div"), { id: "test-root" });
  const open = (template: string) => openDocument({ template, container: { innerElement } });
  await open("");
  expect(device.missed).toBe(1);
  // Both are opened at once in the same element. The later one must win completely, whichever is
  // filled first.
  await Promise.all([open("<p>One</p>"), open("<p>Another</p>")]);
  expect(innerElement.textContent).toBe("Another");
});
