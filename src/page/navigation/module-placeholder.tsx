import { lookup } from '@corvel/i18n';
import { PageFrame } from '../kit';

/** Stands for a module whose screen doesn't exist yet. */
export function ModulePlaceholder({ name }: { name: string }) {
  return <PageFrame title={name} subtitle={lookup('window.placeholder.hint')} />;
}
