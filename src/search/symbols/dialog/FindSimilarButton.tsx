/*
 * Opens or closes the search for similar symbols from a bar; the store's open flag decides which,
 * and shows the button as pressed meanwhile.
 */
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { closeFindSimilar, findSimilarStore, openFindSimilar } from "./findSimilarStore";

export function FindSimilarButton() {
  const isOpen = useStore(findSimilarStore, ({ open }) => open);
  return (
    <BarButton
      icon="findSimilar"
      label="Find similar"
      word="Find similar"
      pressed={isOpen}
      onClick={isOpen ? closeFindSimilar : openFindSimilar}
    />
  );
}
