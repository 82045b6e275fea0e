import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { copyOfOpenPdf, notInCopyText } from "@app/drawings/exporting/pdfCopies";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { messageOf } from "@quorvel/core/messageOf";
import type { FlattenReport } from "@quorvel/editing/content/clean-up/dense-detail/flattenDenseDetail";
import type { LightCopyReport } from "@quorvel/editing/content/clean-up/vector-optimisation/lightenVectorContent";

export interface LightCopyRequest {
  /** Whether what lies past the sheet's edge is dropped. */
  readonly outside: boolean;
  /** Paths smaller than `maxSize` points become a picture. */
  readonly flatten: { readonly maxSize: number; readonly dpi: number } | null;
  /** The copy of a signed drawing is not signed. */
  readonly allowSigned?: boolean;
}

export interface LightDrawing {
  readonly drawing: Drawing;
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly report: LightCopyReport;
  readonly flatten: FlattenReport | null;
  /** What is not in it, or not to be seen. */
  readonly note: string;
  readonly lacksHidden: boolean;
}

/** Makes a copy of the drawing in front with simpler linework. Null when there is none, which the person was told. */
export async function makeLightCopy({
  outside,
  flatten,
  allowSigned = false,
}: LightCopyRequest): Promise<LightDrawing | null> {
  const drawing = frontDrawing();
  if (!drawing || appStore.get().doc.phase !== "ready" || sessionRefuses("saveCopy", drawing)) return null;
  const name = `${drawingBaseName(drawing.name)} light.pdf`;
  if (!allowSigned && (await openDocumentIsSigned())) {
    showToast("This drawing is signed.", "error");
    return null;
  }
  try {
    const [{ lightenVectorContent }, { bytes: source, left }] = await Promise.all([
      import("@quorvel/editing/content/clean-up/vector-optimisation/lightenVectorContent"),
      copyOfOpenPdf({ drawing }),
    ]);
    const flat = flatten && (await flattened(source, flatten));
    const { bytes, report } = await lightenVectorContent(flat?.bytes ?? source, { outside });
    return {
      // As protected as the drawing is.
      ...{
        drawing,
        name,
        note: notInCopyText(left),
        lacksHidden: left > 0,
        bytes: await engineFor(drawing).lockBytes(bytes),
      },
      report: flat ? joinedReport(report, flat.report) : report,
      flatten: flat?.report ?? null,
    };
  } catch (error) {
    showToast(`Could not make a light copy: ${messageOf(error)}`, "error");
    return null;
  }
}

async function flattened(source: Uint8Array, options: { readonly maxSize: number; readonly dpi: number }) {
  const [{ flattenDenseDetail }, { detailPicture }] = await Promise.all([
    import("@quorvel/editing/content/clean-up/dense-detail/flattenDenseDetail"),
    import("./detailPicture"),
  ]);
  return flattenDenseDetail(source, { ...options, render: detailPicture });
}

/** What both steps did, as one. */
function joinedReport(light: LightCopyReport, flat: FlattenReport): LightCopyReport {
  const unread = (light.unread ?? 0) + flat.unread;
  const { unread: _, ...rest } = light;
  return {
    ...rest,
    bytesBefore: flat.bytesBefore,
    kept: light.kept && flat.pagesFlattened === 0,
    ...(unread > 0 && { unread }),
  };
}
