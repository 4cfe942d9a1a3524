/*
 * Draws the chips of the next message in a row, each with an icon, a label and a remove button,
 * and with a badge when it names hidden details. The chips belong to the caller, who gets a key
 * back on removal.
 */
import { Box, CalendarClock, Globe, LayoutPanelLeft, type LucideIcon, UserRound } from 'lucide-react';
import { Badge } from '../../kit/index.ts';
import { RemoveButton } from './attachment-tiles.tsx';
import { chipKey, chipLabel, hiddenCount, type SourceChip } from './source-chips.ts';

/**
 * Typed by kind, so a new kind of chip does not compile until it has an icon here.
 */
const SOURCE_ICONS: Record<SourceChip['kind'], LucideIcon> = {
  tabs: LayoutPanelLeft,
  profile: UserRound,
  web: Globe,
  app: Box,
  schedule: CalendarClock,
};

export function SourceChips({ chips, onRemove }: { chips: SourceChip[]; onRemove(key: string): void }) {
  if (chips.length === 0) return null;
  return (
    <div className="composer-sources">
      {chips.map((chip) => {
        const Icon = SOURCE_ICONS[chip.kind];
        const label = chipLabel(chip);
        const hidden = hiddenCount(chip);
        return (
          <span key={chipKey(chip)} className="source-chip">
            <Icon />
            <span className="ellipsis">{label}</span>
            {hidden > 0 && <Badge>{hidden} hidden</Badge>}
            <RemoveButton name={label} onClick={() => onRemove(chipKey(chip))} />
          </span>
        );
      })}
    </div>
  );
}
