// Hands the toolkit its Dutch texts, each under the key that the English one has in
// `own-texts.ts`.
KLOR.toolkit.speak({
  texts: {
    apply: "Toepassen",
    cancel: "Annuleren",
    clear: "Wissen",
    delete: "Verwijderen",
    done: "Gereed",
    hours: "Uren",
    less: "Minder",
    loading: "Laden...",
    minutes: "Minuten",
    more: "Meer",
    nextMonth: "Volgende maand",
    previousMonth: "Vorige maand",
    scan: "Scannen",
    undo: "Ongedaan maken",
  },
});
