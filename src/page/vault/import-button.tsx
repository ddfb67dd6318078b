/*
 * Draws the filled import button with its upload icon, and leaves the import itself to `onClick`.
 */
import { lookup } from '@corvel/i18n';
import { Button, UploadIcon } from '../kit';

export function ImportButton({ onClick }: { onClick: () => void }) {
  return (
    <Button variant="filled" leftIcon={<UploadIcon />} onClick={onClick} data-testid="vault-import-open">
      {lookup('assets.action.import')}
    </Button>
  );
}
