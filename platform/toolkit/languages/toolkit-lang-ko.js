// Gives the toolkit its Korean texts; `less` and `more` read as decrease and increase.
KLOR.toolkit.speak({
  texts: {
    apply: "적용",
    cancel: "취소",
    clear: "지우기",
    delete: "삭제",
    done: "완료",
    hours: "시",
    less: "줄이기",
    loading: "불러오는 중...",
    minutes: "분",
    more: "늘리기",
    nextMonth: "다음 달",
    previousMonth: "이전 달",
    scan: "스캔",
    undo: "실행 취소",
  },
});
