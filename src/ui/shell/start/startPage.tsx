import "@app/widgets/look";
import { checkEnginePackages } from "@app/adapter/engine";
import { installSaveWatch } from "@app/drawings/save-state";
import { startAccessibility } from "@app/state/interface-options";
import { startTheme } from "@app/state/theme";
import { installDialogFocusReturn } from "@app/widgets/view-aids";
import { createRoot } from "react-dom/client";
import { AppShell } from "../frame/AppShell";
import { RemoteSigningPage } from "../frame/slots";
import { loadFontFaces } from "./fontFaces";
import { signTokenFromUrl } from "./signToken";

/** What works for the whole page, for as long as it lives; started in this order. */
const PAGE_SERVICES: readonly (() => unknown)[] = [installSaveWatch, installDialogFocusReturn];

/** Makes the page what its address says: a signing link shows the drawing to be signed, any other the application. */
export function startPage(): void {
  startTheme();
  startAccessibility();
  const token = signTokenFromUrl();
  if (token) createRoot(document.getElementById("root")!).render(<RemoteSigningPage token={token} />);
  else startApp();
}

/** The first picture waits neither for the fonts nor for the engine. */
export function startApp(): void {
  void loadFontFaces();
  for (const start of PAGE_SERVICES) start();
  checkEnginePackages().catch((error) => console.error("The engine could not be started:", error));
  createRoot(document.getElementById("root")!).render(<AppShell />);
}
