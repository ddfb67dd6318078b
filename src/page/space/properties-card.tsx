/*
 * Draws how full the drive is and, when the view has one, its letter. A known capacity goes to an
 * inner component that formats the byte counts, picks a shortage alert and works out the meter;
 * for any other kind a single line of text is chosen by that kind. The handler for the capacity
 * settings is passed down, and its button appears inside the shortage alert, so a drive with room
 * shows no such button.
 */
import { lookup } from '@corvel/i18n';
import type { SpaceCapacity } from '#shared/space';
import {
  Alert,
  Button,
  DriveIcon,
  formatGB,
  NO_CAPACITY_TEXTS,
  PageCard,
  ProgressBar,
  type SpaceView,
  usedPercent,
} from '../kit';
import { spaceCapacityAlert } from './capacity-alert';

/** How full the drive is, and its letter. */
export function PropertiesCard({
  view: { capacity, drive },
  onOpenCapacity,
}: {
  view: SpaceView;
  onOpenCapacity?: () => void;
}) {
  return (
    <PageCard className="cvl-space__properties" data-testid="space-properties">
      {capacity.kind === 'known' ? (
        <Capacity capacity={capacity} onOpenCapacity={onOpenCapacity} />
      ) : (
        <p className="cvl-space__no-capacity">
          <DriveIcon />
          {lookup(NO_CAPACITY_TEXTS[capacity.kind])}
        </p>
      )}
      {drive && (
        <p className="cvl-space__drive" data-testid="space-drive">
          <span className="cvl-space__quiet">{lookup('space.drive.label')}</span>
          <DriveIcon />
          <b>{drive}</b>
        </p>
      )}
    </PageCard>
  );
}

function Capacity({
  capacity: { usedBytes, totalBytes },
  onOpenCapacity,
}: {
  capacity: SpaceCapacity;
  onOpenCapacity?: () => void;
}) {
  const [used, total] = [formatGB(usedBytes), formatGB(totalBytes)];
  // Screen readers get this one sentence: the figures below are hidden from them, and the meter
  // takes the same text as its label.
  const summary = lookup('space.capacity.summary', { used, total });
  // A total of 0 leaves nothing to judge, so no alert is asked for. Its severity is also the tone
  // of the meter.
  const alert = totalBytes > 0 ? spaceCapacityAlert(usedBytes, totalBytes) : null;
  // Null leaves out the bar and the percentage together.
  const percent = usedPercent(usedBytes, totalBytes);
  return (
    <>
      <p className="cvl-visually-hidden">{summary}</p>
      <div aria-hidden="true">
        <p className="cvl-space__quiet">{lookup('space.capacity.used-label')}</p>
        <p>
          <b className="cvl-space__used">{used}</b>{' '}
          <span className="cvl-space__quiet">{lookup('space.capacity.total', { total })}</span>
        </p>
      </div>
      {alert && (
        <Alert variant="outline" severity={alert.severity} data-testid="space-capacity-alert">
          <p>{alert.text}</p>
          {onOpenCapacity && (
            <Button
              size="sm"
              color={alert.severity}
              className="cvl-space__to-settings"
              onClick={onOpenCapacity}
            >
              {lookup('space.capacity.to-settings')}
            </Button>
          )}
        </Alert>
      )}
      {percent !== null && (
        <div className="cvl-space__meter">
          <ProgressBar meter percent={percent} label={summary} tone={alert?.severity} />
          <span className="cvl-numbers">{percent}%</span>
        </div>
      )}
    </>
  );
}
