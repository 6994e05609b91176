// Hands the toolkit its Brazilian Portuguese texts, each under the key that the English one has in
// `own-texts.ts`.
KLOR.toolkit.speak({
  texts: {
    apply: "Aplicar",
    cancel: "Cancelar",
    clear: "Limpar",
    delete: "Excluir",
    done: "Concluído",
    hours: "Horas",
    less: "Menos",
    loading: "Carregando...",
    minutes: "Minutos",
    more: "Mais",
    nextMonth: "Próximo mês",
    previousMonth: "Mês anterior",
    scan: "Escanear",
    undo: "Desfazer",
  },
});
