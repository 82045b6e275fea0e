import "./frame.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access";
import { TabsBar } from "@app/ui/sheet/chips-and-bars/TabsBar";
import { Stage } from "@app/ui/sheet/stage";
import { AuthorNamePrompt, DiscardDrawingConfirm, ToastView } from "../prompts";
import { EngineBanner } from "./EngineBanner";
import { LeftSlot, RightSlot } from "./panels";
import * as slots from "./slots";
import { useFrameServices } from "./useFrameServices";

/** The window: bars above, the drawing between its panels, and everything that floats over them. */
export function AppShell() {
  useFrameServices();
  const isWide = useAppStore(({ panels }) => panels.right === "notes" && panels.notesWide);
  return (
    <div className="frame">
      <slots.AppMenuBar />
      <slots.AppHeader />
      <slots.ToolsRow />
      <TabsBar />
      <EngineBanner />
      <div className="workspace" data-wide-list={isWide || undefined}>
        <LeftSlot />
        <Stage viewportRef={mountEngine} />
        <RightSlot />
        <slots.SessionDock />
      </div>

      <slots.RichTextEditor />
      <slots.SheetOverlays />
      <slots.DocumentToolDialogs />
      <slots.PageEditOverlays />
      <slots.SignatureDialog />
      <slots.SigningDialogs />
      <slots.HubDialogs />
      <slots.HubRoot />
      <ToastView />
      <AuthorNamePrompt />
      <DiscardDrawingConfirm />
      <slots.PasswordPrompt />
    </div>
  );
}

function mountEngine(host: HTMLElement | null): void {
  callEngine("Showing drawings", (adapter) => (host ? adapter.mount(host) : adapter.unmount()));
}
