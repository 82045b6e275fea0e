/**
 * Views that the frame has a place for, and where their code stands.
 *
 * They come `later`, so that the first picture of the drawing doesn't wait for them. What shows at once, as the bars above
 * the drawing, `AppShell` imports itself.
 */
import { later } from "@app/widgets/late-views/later";

/** Inside a banner under the bars, while parts of the engine are missing. */
export const EngineNotice = later(
  async () => (await import("../../panels/style/properties/EngineNotice")).EngineNotice,
);

// The panels beside the drawing. Each is one element of class `panel`, which fills its place.

export const LeftSidePanel = later(async () => {
  const { LeftSidePanel, keepThumbnailsReady } = await import("@app/ui/panels/side/left-panel");
  keepThumbnailsReady();
  return LeftSidePanel;
});
export const CommentsPanel = later(
  async () => (await import("@app/ui/panels/comments/panel/CommentsPanel")).CommentsPanel,
);
/** The wide markup list. */
export const MarkupListPanel = later(
  async () => (await import("../../panels/markup-list/table/MarkupList")).MarkupList,
);
export const SearchPanel = later(async () => (await import("@app/search/panel/SearchPanel")).SearchPanel);
export const FieldPanel = later(async () => (await import("@app/forms/FieldPanel")).FieldPanel);
export const QuantitiesPanel = later(
  async () => (await import("@app/measure/quantities-panel/QuantitiesPanel")).QuantitiesPanel,
);
export const RedactionPanel = later(
  async () => (await import("@app/ui/page-content/redaction-panel/RedactionPanel")).RedactionPanel,
);
export const SignaturesPanel = later(
  async () => (await import("@app/forms/signatures-panel/SignaturesPanel")).SignaturesPanel,
);
/** Only while a session runs. */
export const SessionDock = later(async () => (await import("@app/collab/session/view/SessionDock")).SessionDock);

// Over the drawing, while one is ready. They stand in the layer of the stage, whose pixels are those of the window.

/** What it holds stands in a `FloatSlot`, which the stage makes. */
export const MeasurePrompt = later(async () => (await import("@app/measure/calibration/MeasurePrompt")).MeasurePrompt);
export const MeasureDetailsCard = later(async () => (await import("@app/ui/sheet/stage/DetailsCard")).DetailsCard);
export const FloatSlot = later(async () => (await import("@app/measure/floating/FloatSlot")).FloatSlot);
export const MarkupPopup = later(async () => (await import("../../panels/markup-popup/MarkupPopup")).MarkupPopup);
/** What a note says, beside the pointer. */
export const NoteHover = later(async () => (await import("@app/ui/panels/comments/editor/NoteHover")).NoteHover);
/** The copies of a symbol, and the card that finds them. */
export const FindSimilar = later(async () => (await import("@app/search/symbols/dialog/FindSimilar")).FindSimilar);
/** Where sheets are joined, and the offer to go on measuring on the next one. */
export const MatchlineOverlay = later(
  async () => (await import("@app/measure/matchlines/MatchlineOverlay")).MatchlineOverlay,
);
/** At the right end of the page bar. */
export const GeoReadout = later(async () => (await import("../../panels/side/object-data/GeoReadout")).GeoReadout);
/** On the opening screen, in its short form. */
export const RecentDrawings = later(
  async () => (await import("@app/collab/hub/library-screen/RecentDrawings")).RecentDrawings,
);

/** In place of the drawing and its panels, while it is compared with another. */
export const CompareView = later(async () => (await import("@app/search/compare/view/CompareView")).CompareView);

// Over the whole frame. They are mounted once, and each decides itself when it shows anything.

export const RichTextEditor = later(
  async () => (await import("@app/ui/sheet/text-editor/surface/RichTextEditor")).RichTextEditor,
);
/** Menus of the sheet, link dialogs, chips, small dialogs and help. */
export const SheetOverlays = later(async () => (await import("@app/ui/sheet/SheetOverlays")).SheetOverlays);
export const DocumentToolDialogs = later(
  async () => (await import("@app/ui/document-tools/menu/DocumentToolDialogs")).DocumentToolDialogs,
);
export const PageEditOverlays = later(
  async () => (await import("@app/ui/page-dialogs/PageEditOverlays")).PageEditOverlays,
);
/** Of picture signatures; those of digital signatures stand beside it. */
export const SignatureDialog = later(async () => (await import("@app/forms/filling/SignatureDialog")).SignatureDialog);
export const SigningDialogs = later(async () => (await import("@app/forms/SigningDialogs")).SigningDialogs);
export const CompareStartDialog = later(
  async () => (await import("@app/search/compare/view/CompareStartDialog")).CompareStartDialog,
);
export const HubDialogs = later(async () => (await import("@app/collab/hub/home/HubDialogs")).HubDialogs);
/** The home area, which lies over all but the application bar. It also acts on join links. */
export const HubRoot = later(async () => {
  const { fetchSessionViews, HubRoot } = await import("@app/collab/hub/home");
  await fetchSessionViews().catch(() => {}); // they are asked for again when they are used
  return HubRoot;
});
/** Asks for a drawing's password, or for a digital ID. */
export const PasswordPrompt = later(
  async () => (await import("@app/forms/signing-dialogs/PasswordPrompt")).PasswordPrompt,
  { isUrgent: true },
);

// In place of the frame.

/** What people see who follow a signing link. It asks the hub settings for the session server. */
export const RemoteSigningPage = later<{ readonly token: string }>(
  async () => (await import("@app/collab/signing-requests/remote-page/RemoteSigningPage")).RemoteSigningPage,
  { isUrgent: true },
);
