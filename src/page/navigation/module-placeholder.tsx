import { lookup } from '@corvel/i18n';
import './module-placeholder.css';

/** Stands for a module whose screen doesn't exist yet. */
export function ModulePlaceholder({ name }: { name: string }) {
  return (
    <div className="cvl-module-placeholder">
      <h1 className="cvl-module-placeholder__title">{name}</h1>
      <p>{lookup('window.placeholder.hint')}</p>
    </div>
  );
}
