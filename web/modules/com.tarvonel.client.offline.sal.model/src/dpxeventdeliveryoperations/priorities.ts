/**
 * How calendars show the priority of an order or case: the org's setting with its colour, the colour if there is none, the style
 * class of its sign, and what screen readers say instead. "Other" stands for all that aren't listed, and for events without an
 * order.
 */
export const PRIORITIES = {
  High: {
    setting: "IPAD006_SET001",
    usualColor: "#F75D59",
    sign: "icon-double-exclamation-points",
    spoken: "priority high",
  },
  Medium: { setting: "IPAD006_SET002", usualColor: "#ADDFFF", sign: "icon-equal", spoken: "priority medium" },
  Low: { setting: "IPAD006_SET003", usualColor: "#C9BE62", sign: "icon-double-arrow", spoken: "priority low" },
  Other: { setting: "IPAD006_SET004", usualColor: "#4E8975", sign: "", spoken: "" },
};

export type Priority = keyof typeof PRIORITIES;

export function priorityIn({ priority = "" }: { priority?: string }) {
  const name = Object.hasOwn(PRIORITIES, priority) ? (priority as Priority) : "Other";
  return { name, ...PRIORITIES[name] };
}
