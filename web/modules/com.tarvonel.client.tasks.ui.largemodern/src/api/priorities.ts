/** The priorities of tasks, the most urgent first, with the style classes of their signs. The org may have others. */
export const PRIORITIES: Record<string, string> = {
  High: "icon-double-exclamation-points",
  Normal: "",
  Low: "icon-double-arrow",
};
