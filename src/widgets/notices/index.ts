export { Empty, Notice, type NoticeAction, type NoticeTone, Progress } from "./notices";
