/** The toolkit's own texts. A language pack replaces them. */
export const texts = {
  apply: "Apply",
  cancel: "Cancel",
  clear: "Clear",
  delete: "Delete",
  done: "Done",
  hours: "Hours",
  less: "Less",
  loading: "Loading...",
  minutes: "Minutes",
  more: "More",
  month: "Month",
  nextMonth: "Next month",
  previousMonth: "Previous month",
  scan: "Scan",
  undo: "Undo",
  year: "Year",
};
