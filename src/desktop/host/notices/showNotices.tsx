import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { createRoot } from "react-dom/client";
import { DesktopNotices } from "./DesktopNotices";

/** Shows what the shell has to say: that an update is ready, and whether PDFs should open here. */
export function showNotices(desktop: QuorvelDesktop): void {
  const place = document.createElement("div");
  document.body.append(place);
  createRoot(place).render(<DesktopNotices desktop={desktop} />);
}
