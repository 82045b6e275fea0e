/*
 * Draws the dialogs of the document tools according to stores that other code opens and closes.
 * Each dialog is wrapped in later with a function that imports its module, so its code can stay
 * out of the first load. DocumentToolDialogs reads all the open states, then returns either one
 * dialog of the file tools or a fragment with whichever of the others are open. Closing a dialog
 * means clearing its store, after which the next render leaves it out.
 */
import {
  docToolDialog,
  fileToolDialog,
  pressDialog,
  tagDialog,
} from "@app/commands/document-tools/commands/toolDialogs";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { useSecurityDialog } from "@app/forms/document-security/securityDialog";
import { useOpenDialog } from "@app/state/useOpenDialog";
import { useStore } from "@app/state/useStore";
import { exportDialog } from "@app/ui/export/dialogs/exportDialogs";
import { spellingDialog } from "@app/ui/panels/comments/editor/spellingDialog";
import { later } from "@app/widgets/late-views/later";
import { webPageDialog } from "../../export/light-copy-and-web-page/openWebPageDialog";
import { tableStore } from "../../text-tools/table-extraction/tableStore";
import { stampDialog } from "../stamps/stampDialog";

/**
 * The function resolves to the component itself, taken by name from the imported module. The path
 * stands as a literal in each import() so that a bundler can find the module and split it off; a
 * path put together at run time would hinder that.
 */
const FlattenDialog = later(async () => (await import("../combine-and-flatten/FlattenDialog")).FlattenDialog);
const CombineDialog = later(async () => (await import("../combine-and-flatten/CombineDialog")).CombineDialog);
/**
 * Being unmounted does not end a reduction, since its state lives in the module of the command and
 * not in this component.
 */
const ReduceDialog = later(async () => (await import("../file-size/ReduceDialog")).ReduceDialog);
const PortfolioDialog = later(async () => (await import("../PortfolioDialog")).PortfolioDialog);
const BatchDialog = later(async () => (await import("../batch/BatchDialog")).BatchDialog);
const CustomToolsDialog = later(async () => (await import("../batch/CustomToolsDialog")).CustomToolsDialog);
const RecordedStepsDialog = later(async () => (await import("../batch/RecordedStepsDialog")).RecordedStepsDialog);
const SaveXfdfDialog = later(async () => (await import("../../page-dialogs/SaveXfdfDialog")).SaveXfdfDialog);
const HeaderDialog = later(async () => (await import("../stamps/HeaderDialog")).HeaderDialog);
const WatermarkDialog = later(async () => (await import("../stamps/WatermarkDialog")).WatermarkDialog);
const BatesDialog = later(async () => (await import("../stamps/BatesDialog")).BatesDialog);
const OptimiseDialog = later(async () => (await import("../file-size/OptimiseDialog")).OptimiseDialog);
const PdfADialog = later(async () => (await import("../pdfa-and-sanitise/PdfADialog")).PdfADialog);
const SanitiseDialog = later(async () => (await import("../pdfa-and-sanitise/SanitiseDialog")).SanitiseDialog);
const SpellCheckDialog = later(
  async () => (await import("@app/ui/panels/comments/editor/SpellCheckDialog")).SpellCheckDialog,
);
const PressCheckDialog = later(async () => (await import("../PressCheckDialog")).PressCheckDialog);
const TagDialogs = later(async () => (await import("../../text-tools/tagging/TagDialogs")).TagDialogs);
const OcrDialog = later(async () => (await import("../../text-tools/ocr/OcrDialog")).OcrDialog);
const TableDialog = later(async () => (await import("../../text-tools/table-extraction/TableDialog")).TableDialog);
const ExportDialog = later(async () => (await import("../../export/dialogs/ExportDialog")).ExportDialog);
const SaveImagesDialog = later(async () => (await import("../../export/dialogs/SaveImagesDialog")).SaveImagesDialog);
const PostScriptDialog = later(async () => (await import("../../export/dialogs/PostScriptDialog")).PostScriptDialog);
const LightCopyDialog = later(
  async () => (await import("../../export/light-copy-and-web-page/LightCopyDialog")).LightCopyDialog,
);
const WebPageDialog = later(
  async () => (await import("../../export/light-copy-and-web-page/WebPageDialog")).WebPageDialog,
);
const SplitDialog = later(async () => (await import("../split/SplitDialog")).SplitDialog);

/** The dialogs of the document tools, each while it is open. Those of files have the room to themselves. */
export function DocumentToolDialogs() {
  // All the hooks stand above the first return. React needs the same hooks in the same order on
  // every render, so moving one below the returns would break the component as soon as a file tool
  // opened or closed.
  const fileTool = useOpenDialog(fileToolDialog);
  // One value names the open dialog, so at most one of the four that test it is shown. "Optimise"
  // is among them although its module lies with the file size tools.
  const stamp = useOpenDialog(stampDialog);
  const docTool = useOpenDialog(docToolDialog);
  // This value and tags are merely tested for being set and are not handed on. The value of
  // webPage is, as the target of its dialog.
  const press = useOpenDialog(pressDialog);
  const tags = useOpenDialog(tagDialog);
  // Just "Split" is answered here; any other value draws nothing in this component.
  const security = useSecurityDialog();
  // A single value again, so the four export dialogs exclude one another.
  const exporting = useOpenDialog(exportDialog);
  const webPage = useOpenDialog(webPageDialog);
  const spelling = useOpenDialog(spellingDialog);
  // This flag and the one for tables come from separate stores, so both dialogs can be open
  // together.
  const isOcrOpen = useStore(ocrStore, ({ open }) => open);
  const isTableOpen = useStore(tableStore, ({ open }) => open);
  // An early return unmounts whatever the fragment below was showing. If OCR is open when
  // "flatten" is set, OcrDialog goes and loses its component state; its flag stays set, so it is
  // mounted afresh once the file tool closes.
  if (fileTool?.kind === "flatten") return <FlattenDialog />;
  if (fileTool?.kind === "combine") return <CombineDialog />;
  if (fileTool?.kind === "reduce") return <ReduceDialog />;
  if (fileTool?.kind === "portfolio") return <PortfolioDialog />;
  if (fileTool?.kind === "batch") return <BatchDialog />;
  if (fileTool?.kind === "custom") return <CustomToolsDialog />;
  if (fileTool?.kind === "record") return <RecordedStepsDialog />;
  // The last of the kinds handled. Without a file tool, or with a kind not listed above, control
  // falls through to the fragment.
  if (fileTool?.kind === "xfdf") return <SaveXfdfDialog />;
  // The conditions are independent, so dialogs of different stores can be shown at once; later
  // ones follow in the markup.
  return (
    <>
      {isOcrOpen && <OcrDialog />}
      {isTableOpen && <TableDialog />}
      {stamp === "Header" && <HeaderDialog />}
      {stamp === "Watermark" && <WatermarkDialog />}
      {stamp === "Bates" && <BatesDialog />}
      {stamp === "Optimise" && <OptimiseDialog />}
      {docTool === "PdfA" && <PdfADialog />}
      {docTool === "Sanitise" && <SanitiseDialog />}
      {press && <PressCheckDialog />}
      {tags && <TagDialogs />}
      {security === "Split" && <SplitDialog />}
      {exporting === "export" && <ExportDialog />}
      {exporting === "images" && <SaveImagesDialog />}
      {exporting === "postScript" && <PostScriptDialog />}
      {exporting === "lightCopy" && <LightCopyDialog />}
      {webPage && <WebPageDialog target={webPage} />}
      {spelling && <SpellCheckDialog />}
    </>
  );
}
