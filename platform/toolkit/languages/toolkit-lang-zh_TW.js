// Gives the toolkit its Traditional Chinese texts; `less` and `more` read as decrease and
// increase.
KLOR.toolkit.speak({
  texts: {
    apply: "套用",
    cancel: "取消",
    clear: "清除",
    delete: "刪除",
    done: "完成",
    hours: "小時",
    less: "減少",
    loading: "正在載入...",
    minutes: "分鐘",
    more: "增加",
    nextMonth: "下個月",
    previousMonth: "上個月",
    scan: "掃描",
    undo: "復原",
  },
});
