import { showToast } from "@app/state/app-store/toasts";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { useHubStore } from "@app/state/hubStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { messageOf } from "@quorvel/core/messageOf";

/** Saves a drawing back to the library or the account that it was opened from. */
export function LibrarySaveButton() {
  // Drawings in front and the hub's version change when the place does.
  useHubStore(({ version }) => version);
  useHubStore(({ open }) => open); // one that came back after a crash has its place a moment later
  useAppStore(({ doc }) => doc);
  const isDirty = useAppStore(({ dirty }) => dirty);
  const place = libraryHooks.savePlace?.() ?? null;
  if (place === null) return null;
  const isThere = !isDirty && !libraryHooks.isPlaceBehind?.();
  return <BarButton icon="save" label={`Save to ${place}`} disabled={isThere} onClick={() => void saveBack()} />;
}

async function saveBack(): Promise<void> {
  try {
    const sentence = await libraryHooks.toPlace?.();
    if (sentence) showToast(sentence);
  } catch (error) {
    showToast(messageOf(error), "error");
  }
}
