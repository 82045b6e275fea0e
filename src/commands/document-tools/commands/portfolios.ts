import { openNewFile } from "@app/drawings/opening/openBytes";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { PortfolioFile } from "@quorvel/editing/pages/files/portfolio";

/** Puts files into a portfolio, which opens as a new drawing. False when nothing came of it, which the person is told. */
export async function makePortfolio(files: readonly PortfolioFile[], cover?: Uint8Array): Promise<boolean> {
  try {
    const { createPortfolio } = await import("@quorvel/editing/pages/files/portfolio");
    const { bytes } = await createPortfolio(files, { cover });
    if (!(await openNewFile(bytes, "Portfolio.pdf"))) return false; // the page shows why
    showToast(`Made a portfolio of ${countText(files.length, "file")}`);
    return true;
  } catch (error) {
    reportEngineFailure("PDF portfolio", error);
    return false;
  }
}
