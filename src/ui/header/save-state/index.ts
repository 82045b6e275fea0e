export { LibrarySaveButton } from "./LibrarySaveButton";
export { SaveStateChip } from "./SaveStateChip";
