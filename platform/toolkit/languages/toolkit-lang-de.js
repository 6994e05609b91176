// Hands the toolkit its German texts, each under the key that the English one has in
// `own-texts.ts`.
KLOR.toolkit.speak({
  texts: {
    apply: "Anwenden",
    cancel: "Abbrechen",
    clear: "Leeren",
    delete: "Löschen",
    done: "Fertig",
    hours: "Stunden",
    less: "Weniger",
    loading: "Wird geladen...",
    minutes: "Minuten",
    more: "Mehr",
    nextMonth: "Nächster Monat",
    previousMonth: "Voriger Monat",
    scan: "Scannen",
    undo: "Rückgängig",
  },
});
