// Hands the toolkit its French texts, each under the key that the English one has in
// `own-texts.ts`.
KLOR.toolkit.speak({
  texts: {
    apply: "Appliquer",
    cancel: "Annuler",
    clear: "Effacer",
    delete: "Supprimer",
    done: "Terminé",
    hours: "Heures",
    less: "Moins",
    loading: "Chargement...",
    minutes: "Minutes",
    more: "Plus",
    nextMonth: "Mois suivant",
    previousMonth: "Mois précédent",
    scan: "Scanner",
    undo: "Rétablir",
  },
});
