/*
 * Shows either how far the drawing is saved or, when a draft from an earlier visit exists, a
 * button that offers to restore or discard it. The status gathers its facts from several stores
 * and leaves wording, tone and icon to saveBadge. A slow clock draws it anew while a save is on
 * record, as the badge also depends on the current time. The draft's two answers close the popup
 * first and then act on the draft.
 */
import "./saveState.css";
import { PERSONAL } from "@app/collab/library/store/libraryItems";
import { useLiveSaving } from "@app/collab/session/client/forPanels";
import { type SaveBadge, saveBadge } from "@app/drawings/save-state/saveBadge";
import { discardDraft, restoreDraft } from "@app/drawings/save-state/saveWatch";
import { useSaveState } from "@app/drawings/save-state/useSaveState";
import type { IconName } from "@app/model/tool-registry/icons";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { desktopHooks } from "@app/state/engine-access/hooks/commandHooks";
import { useHubStore } from "@app/state/hubStore";
import { closePopup } from "@app/state/namedPopup";
import { useUntilReady } from "@app/state/useOfDrawing";
import { useShortcutHints } from "@app/ui/menus/commands/shortcuts";
import { Button } from "@app/widgets/button/Button";
import { Icon } from "@app/widgets/Icon";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import { useEffect, useState } from "react";

/**
 * Typed over every icon that a badge can have, so a new one without an entry here does not
 * compile.
 */
const ICONS: { readonly [icon in SaveBadge["icon"]]: IconName } = {
  tick: "savedTick",
  spinner: "saving",
  draft: "draftKept",
  error: "saveError",
  cloud: "cloudSaved",
};

/** How safe the drawing is, or the offer to bring back markups that were kept from an earlier visit. */
export function SaveStateChip() {
  const { draft, keepNote } = useSaveState();
  return draft ? <DraftOffer at={draft.at} note={keepNote} /> : <SaveStatus />;
}

function SaveStatus() {
  const { state, target, file, keepNote } = useSaveState();
  const dirty = useAppStore((app) => app.dirty);
  const name = useAppStore(({ doc }) => doc.name);
  const saveKey = useShortcutHints().key("save");
  const live = useLiveSaving();
  const isInProject = useHubStore(({ open }) => open?.kind === "library" && open.space !== PERSONAL);
  // The clock runs if either the state or the file counts as saved. Otherwise a change in one of
  // the stores is what brings a new badge.
  const now = useNow(state.kind === "saved" || file.kind === "saved");
  const badge = saveBadge(state, target, now, { dirty, file, name, keepNote, saveKey, live, isInProject });
  // The drawing's id travels with the badge through the same hook, so the key below and the text
  // change together. Taken separately, a new key could meet the old drawing's text.
  const { text, title, tone, icon, drawing } = useUntilReady({ ...badge, drawing: frontDrawing()?.id });
  // A badge without text leaves no empty status element behind.
  if (!text) return null;
  return (
    <span
      // Another drawing's state is no news: "Saved" would be heard as if the one before had been.
      key={drawing}
      role="status"
      // Every stroke makes a drawing unsaved, and its draft follows: only what is saved or fails is spoken.
      aria-live={tone === "busy" || tone === "draft" ? "off" : "polite"}
      className={`save-status ${tone}`}
      title={title}
      aria-label={`${text}. ${title}`}
    >
      <Icon name={ICONS[icon]} size={14} spin={icon === "spinner"} />
      <span>{text}</span>
    </span>
  );
}

const CLOCK_MS = 30_000;

/** The time. While it ticks, the view is drawn anew every half a minute. */
function useNow(ticks: boolean): number {
  // Only the setter is used: counting up is a way to force a new render, and the number itself
  // means nothing.
  const [, setTick] = useState(0);
  useEffect(() => {
    // Without a need for the time no timer is set. When the need ends or the view goes away, the
    // cleanup stops the running one.
    if (!ticks) return;
    const clock = setInterval(() => setTick((tick) => tick + 1), CLOCK_MS);
    return () => clearInterval(clock);
  }, [ticks]);
  // Read at each render and not stored, so a render for another reason also gets the current time.
  // Between renders it may lag by up to CLOCK_MS while the clock runs.
  return Date.now();
}

interface DraftOfferProps {
  /** In ms since 1970. */
  readonly at: number;
  /**
   * Shown as a second paragraph in the popup; null leaves it out.
   */
  readonly note: string | null;
}

function DraftOffer({ at, note }: DraftOfferProps) {
  // The empty list of locales stands for the user's default one, and the time is shown in the
  // local zone.
  const time = new Date(at).toLocaleString([], { dateStyle: "medium", timeStyle: "short" });
  // The popup closes before the restoring is done, so a failure cannot be shown in it and goes to
  // reportEngineFailure instead.
  const restore = () => {
    closePopup();
    restoreDraft().catch((error) => reportEngineFailure("Restoring the draft", error));
  };
  const discard = () => {
    closePopup();
    discardDraft();
  };
  return (
    <span className="draft-offer">
      <PopupButton
        popup="draft"
        title="Unsaved markups"
        className="draft-popup"
        icon="saved"
        label="Draft"
        word="Draft"
        help={`Unsaved markups from ${time}`}
      >
        <p>
          Markups from {time} were not {desktopHooks.save ? "saved" : "downloaded"}.
        </p>
        {note && <p className="quiet">{note}</p>}
        <div className="answers">
          <Button onClick={discard}>Discard</Button>
          <Button kind="primary" onClick={restore}>
            Restore
          </Button>
        </div>
      </PopupButton>
    </span>
  );
}
