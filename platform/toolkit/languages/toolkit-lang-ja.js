// Gives the toolkit its Japanese texts; `less` and `more` read as decrease and increase.
KLOR.toolkit.speak({
  texts: {
    apply: "適用",
    cancel: "キャンセル",
    clear: "クリア",
    delete: "削除",
    done: "完了",
    hours: "時",
    less: "減らす",
    loading: "読み込み中...",
    minutes: "分",
    more: "増やす",
    nextMonth: "翌月",
    previousMonth: "前月",
    scan: "スキャン",
    undo: "元に戻す",
  },
});
