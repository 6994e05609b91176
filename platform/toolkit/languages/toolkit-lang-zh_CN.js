// Gives the toolkit its Simplified Chinese texts; `less` and `more` read as decrease and increase.
KLOR.toolkit.speak({
  texts: {
    apply: "应用",
    cancel: "取消",
    clear: "清除",
    delete: "删除",
    done: "完成",
    hours: "小时",
    less: "减少",
    loading: "正在加载...",
    minutes: "分钟",
    more: "增加",
    nextMonth: "下个月",
    previousMonth: "上个月",
    scan: "扫描",
    undo: "撤销",
  },
});
