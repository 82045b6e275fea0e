import "./frame.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { TabsBar } from "@app/ui/sheet/chips-and-bars/TabsBar";
import { Guarded } from "@app/widgets/late-views/Guarded";
import { AppHeader } from "../../header/app-header/AppHeader";
import { ToolsRow } from "../../header/tool-rows/ToolsRow";
import { AppMenuBar } from "../../menus/menu-bar/AppMenuBar";
import { Stage } from "../../sheet/stage/Stage";
import { AuthorNamePrompt } from "../prompts/AuthorNamePrompt";
import { DiscardDrawingConfirm } from "../prompts/DiscardDrawingConfirm";
import { QuestionDialog, SaveChangesDialog } from "../prompts/SaveChangesDialog";
import { ToastView } from "../prompts/ToastView";
import { HubSlots, LeftSlot, RightSlot, SessionSlot } from "./panels";
import * as slots from "./slots";
import { EngineNotice } from "./slots";
import { useFrameServices } from "./useFrameServices";

/** The window: bars above, the drawing between its panels, and everything that floats over them. */
export function AppShell() {
  useFrameServices();
  return (
    <div className="frame">
      <Guarded>
        <AppMenuBar />
      </Guarded>
      <Guarded>
        <AppHeader />
      </Guarded>
      <Guarded>
        <ToolsRow />
      </Guarded>
      <Guarded>
        <TabsBar />
      </Guarded>
      <EngineBanner />
      <div className="workspace">
        <Guarded>
          <LeftSlot />
        </Guarded>
        <Guarded>
          <Stage viewportRef={mountEngine} />
        </Guarded>
        <Guarded>
          <RightSlot />
        </Guarded>
        <SessionSlot />
        <slots.CompareView />
      </div>

      <slots.RichTextEditor />
      <slots.SheetOverlays />
      <slots.DocumentToolDialogs />
      <slots.PageEditOverlays />
      <slots.SignatureDialog />
      <slots.SigningDialogs />
      <slots.CompareStartDialog />
      <HubSlots />
      <Guarded>
        <ToastView />
      </Guarded>
      <Guarded>
        <AuthorNamePrompt />
      </Guarded>
      <Guarded>
        <DiscardDrawingConfirm />
      </Guarded>
      <Guarded>
        <SaveChangesDialog />
      </Guarded>
      <Guarded>
        <QuestionDialog />
      </Guarded>
      <slots.PasswordPrompt />
    </div>
  );
}

function mountEngine(host: HTMLElement | null): void {
  const engine = currentAdapter();
  if (host) engine.mount(host);
  else engine.unmount();
}

/** Shows while the engine lacks a part. */
function EngineBanner() {
  const isWhole = useAppStore(({ engine }) => engine.parts.every(({ ready }) => ready));
  if (isWhole) return null;
  return (
    <div className="engine-banner">
      <EngineNotice />
    </div>
  );
}
