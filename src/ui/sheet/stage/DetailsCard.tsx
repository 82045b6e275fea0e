import { MeasureDetailsCard } from "@app/measure/details/card/MeasureDetailsCard";
import { MeasureEditFields } from "@app/ui/panels/style/MeasureEditFields";

/** The measuring card with the fields that it shares with the style panel. */
export function DetailsCard() {
  return <MeasureDetailsCard EditFields={MeasureEditFields} />;
}
