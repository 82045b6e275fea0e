/*
 * Draws the small status marks of signatures and seals. Each kind has its own table from state to
 * icon and tone and its own labels, and both end in one shared renderer, so they look and are
 * announced alike.
 */
import type { IconName } from "@app/model/tool-registry/icons";
import { Icon } from "@app/widgets/Icon";
import type { SealState } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import { BADGE_LABELS, type Badge } from "./signatureLabels";
import { SEAL_BADGE_LABELS, type Tone } from "./signatureTexts";

/**
 * The Record type makes the compiler ask for an entry when a badge is added. A null icon stands
 * for the empty box that BadgeIcon draws.
 */
const BADGES: Readonly<Record<Badge, readonly [icon: IconName | null, tone: Tone]>> = {
  valid: ["statusAccepted", "ok"],
  unknown: ["help", "warn"],
  invalid: ["statusRejected", "bad"],
  unsigned: [null, "info"],
};

/**
 * Several states share a tone, so the icon and the label are what tell them apart.
 */
const SEAL_BADGES: Readonly<Record<SealState, readonly [icon: IconName | null, tone: Tone]>> = {
  valid: ["statusAccepted", "ok"],
  warning: ["warning", "warn"],
  different: ["unlink", "bad"],
  expired: ["calendar", "warn"],
  unreadable: ["redactPages", "bad"],
  unverifiable: ["help", "warn"],
  changed: ["statusRejected", "bad"],
  unsigned: [null, "info"],
  copy: [null, "info"],
};

interface BadgeProps<State> {
  readonly badge: State;
  readonly size?: number;
}

export function SignatureBadge({ badge, size }: BadgeProps<Badge>) {
  const [icon, tone] = BADGES[badge];
  return <BadgeIcon icon={icon} tone={tone} label={BADGE_LABELS[badge]} size={size} />;
}

export function SealBadge({ badge, size }: BadgeProps<SealState>) {
  const [icon, tone] = SEAL_BADGES[badge];
  return <BadgeIcon icon={icon} tone={tone} label={SEAL_BADGE_LABELS[badge]} size={size} />;
}

interface BadgeIconProps {
  readonly icon: IconName | null;
  readonly tone: Tone;
  readonly label: string;
  readonly size?: number;
}

/**
 * Without an icon, an empty element of the same size keeps the label beside it in line.
 */
function BadgeIcon({ icon, tone, label, size = 16 }: BadgeIconProps) {
  return (
    <span className="signature-badge" data-tone={tone} role="img" aria-label={label} title={label}>
      {icon ? <Icon name={icon} size={size} /> : <i style={{ width: size, height: size }} />}
    </span>
  );
}
