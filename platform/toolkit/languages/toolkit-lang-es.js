// Hands the toolkit its Spanish texts, each under the key that the English one has in
// `own-texts.ts`.
KLOR.toolkit.speak({
  texts: {
    apply: "Aplicar",
    cancel: "Cancelar",
    clear: "Borrar",
    delete: "Eliminar",
    done: "Listo",
    hours: "Horas",
    less: "Menos",
    loading: "Cargando...",
    minutes: "Minutos",
    more: "Más",
    nextMonth: "Mes siguiente",
    previousMonth: "Mes anterior",
    scan: "Escanear",
    undo: "Deshacer",
  },
});
