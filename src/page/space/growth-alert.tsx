/*
 * Draws a growth job's alert with a button to the job; `alert.tone` colours both, and the title is
 * a text key looked up here, while the description arrives already translated and may be null.
 */
import { lookup } from '@corvel/i18n';
import { Alert, Button } from '../kit';
import type { SpaceGrowTaskAlert } from './growth';

/** How the drive's growth stands, and the way to its job. */
export function GrowthAlert({ alert, onViewTask }: { alert: SpaceGrowTaskAlert; onViewTask?: () => void }) {
  return (
    <Alert
      variant="outline"
      severity={alert.tone}
      role="status"
      title={lookup(alert.title)}
      data-testid="cap-task"
      action={
        <Button size="sm" color={alert.tone} onClick={onViewTask} data-testid="cap-view-task">
          {lookup('settings.cap.view-task')}
        </Button>
      }
    >
      {alert.desc}
    </Alert>
  );
}
