import { showRemark } from "@app/state/app-store/toasts";
import { fontEvents } from "@quorvel/annotations/pdf/appearance-fonts/fontFiles";

const LOST = "Some letters became question marks: their font could not be fetched. Try again once you are connected.";

/** Has the message at the end of a download or a save tell of letters that the file lacks. */
export function tellLostLetters(): () => void {
  return fontEvents.on("letters-lost", () => showRemark(LOST));
}
