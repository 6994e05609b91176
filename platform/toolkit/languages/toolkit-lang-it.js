// Hands the toolkit its Italian texts, each under the key that the English one has in
// `own-texts.ts`.
KLOR.toolkit.speak({
  texts: {
    apply: "Applica",
    cancel: "Annulla",
    clear: "Cancella",
    delete: "Elimina",
    done: "Fine",
    hours: "Ore",
    less: "Meno",
    loading: "Caricamento...",
    minutes: "Minuti",
    more: "Più",
    nextMonth: "Mese successivo",
    previousMonth: "Mese precedente",
    scan: "Scansiona",
    undo: "Ripristina",
  },
});
