/*
 * Renders the calendar panel with its real stylesheet in a browser and checks that long period
 * names do not overlap.
 */
import { beforeAll, expect, it } from "vitest";
import { prepareWidgets, show } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { addStyles } from "#toolkit/theme/styles";
import homeview from "../homeview.css?inline";
import "./calendar-panel.ts";

beforeAll(() => {
  prepareWidgets();
  addStyles(homeview);
});

it("keeps the name of a long week apart from its neighbours' on a third of a tablet", () => {
  const panel = show("dpxevent.calendar.panel", { calendar: { xtype: "klor.panel" } as never, width: 393 });
  panel.setPrevText("20.–26. Dez.");
  panel.setDateText("27. Dez. 2026 – 2. Jan. 2027");
  panel.setNextText("3.–9. Jan.");
  // Measures the texts themselves, since a text can spill out of its box. The six edges must
  // already ascend: a label that begins at 75 when its neighbour ends at 80 would fail.
  const edges = ["prevButton", "dateLabel", "nextButton"].flatMap((id) => {
    const text = document.createRange();
    text.selectNodeContents(panel.down(`#${id}`)!.element);
    const { left, right } = text.getBoundingClientRect();
    return [left, right];
  });
  expect(edges).toEqual([...edges].sort((a, b) => a - b));
});
