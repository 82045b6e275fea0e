import { type DynamicStamp, dateLocale, fillDynamicStamp } from "@app/model/stamps";
import { useAppStore } from "@app/state/app-store/useAppStore";

/** What a stamp is made of while it is edited. */
export type StampFields = Required<Omit<DynamicStamp, "id" | "builtin" | "seal">>;

const BORDERS: { readonly [frame in StampFields["frame"]]: string } = {
  none: "none",
  single: "2px solid",
  dashed: "2px dashed",
  double: "3px double",
};

/** The stamp as it would be placed now. */
export function StampPreview({ fields }: { readonly fields: StampFields }) {
  const name = useAppStore(({ author }) => author);
  const stamp = { ...fields, id: "", builtin: false };
  const { lines } = fillDynamicStamp(stamp, { name, now: new Date(), locale: dateLocale(), page: 1 });
  return (
    <section className="stamp-preview" aria-label="Preview">
      <div style={{ color: fields.colour, border: BORDERS[fields.frame] }}>
        {lines.map((line, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing but their place
          <p key={place}>{line}</p>
        ))}
      </div>
    </section>
  );
}
