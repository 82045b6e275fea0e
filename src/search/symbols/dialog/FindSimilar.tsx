import { FloatSlot } from "@app/measure/floating/FloatSlot";
import { FindSimilarDialog } from "./FindSimilarDialog";
import { SymbolLayer } from "./SymbolLayer";

/** The dialog with what it shows on the sheets. */
export function FindSimilar() {
  return (
    <>
      <SymbolLayer />
      <FloatSlot id="find-similar">
        <FindSimilarDialog />
      </FloatSlot>
    </>
  );
}
