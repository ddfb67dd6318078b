/*
 * Turns the page's untrusted parameters into typed arguments for the cloud host, the uploads, the
 * downloads and the previews. The small readers at the top do the conversion: they bring ids,
 * revisions and folders into one form whatever type was sent, and choices such as kind or source
 * fall back to a default. Task requests go through the task centre, whose view is translated for
 * the page by `cloudTaskOf`.
 */
import { cloudTaskOf } from '../cloud/cloud-task';
import type { ClientCloud } from '../cloud/wiring';
import { fieldOf, strOf } from '../fields';
import type { TaskCenter } from '../task/task-executor';
import type { Handlers } from './frame';

/** The field in its text form; the empty text when it is absent or null. */
const textOf = (params: unknown, name: string) => String(plainOf(params, name) ?? '').toWellFormed();
/**
 * An absent or null field counts as 0 and '3' as 3. A record or list becomes NaN, because its
 * placeholder text is no number.
 */
const numberOf = (params: unknown, name: string) => Number(plainOf(params, name) ?? 0);
/** Null is the top. */
const folderOf = (params: unknown, name: string) =>
  (fieldOf(params, name) ?? null) === null ? null : textOf(params, name);

/** A record or a list names nothing, and converting one as it is can throw. */
function plainOf(params: unknown, name: string): unknown {
  // An object without a prototype, for example, makes `String` throw. The fixed text lets the call
  // go on with an id that is merely unknown.
  const value = fieldOf(params, name);
  return typeof value === 'object' && value !== null ? '[object]' : value;
}

export function cloudHandlers(
  { host, uploads, downloads, previews }: Omit<ClientCloud, 'dataArea'>,
  tasks: Pick<TaskCenter, 'view' | 'control'>,
): Handlers<'cloud'> {
  // Shared by both ways to start an upload, so a picked file and an asset name their destination
  // alike.
  const uploadTarget = (params: unknown) => ({
    parentId: folderOf(params, 'parentId'),
    name: strOf(params, 'name'),
  });
  return {
    'cloud.status': () => host.status(),
    'cloud.list': (params) => host.list(fieldOf(params, 'parentId') ? textOf(params, 'parentId') : null),
    'cloud.createFolder': (params) => host.createFolder(folderOf(params, 'parentId'), strOf(params, 'name')),
    'cloud.rename': (params) =>
      host.rename(
        textOf(params, 'id'),
        numberOf(params, 'rev'),
        strOf(params, 'name'),
        fieldOf(params, 'kind') === 'folder' ? 'folder' : 'file',
      ),
    'cloud.remove': (params) => host.remove(textOf(params, 'id'), numberOf(params, 'rev')),
    'cloud.pickSource': (params) =>
      uploads.pickSource(
        numberOf(params, 'maxFileBytes'),
        fieldOf(params, 'from') === 'space' ? 'space' : 'local',
      ),
    'cloud.startUpload': (params) =>
      uploads.startUpload({ token: textOf(params, 'token'), ...uploadTarget(params) }),
    'cloud.startUploadFromAsset': (params) =>
      uploads.startUploadFromAsset({ assetId: textOf(params, 'assetId'), ...uploadTarget(params) }),
    'cloud.pickTarget': (params) => downloads.pickTarget(textOf(params, 'fileName')),
    'cloud.startRetrieve': (params) =>
      downloads.startRetrieve({ nodeId: textOf(params, 'id'), token: textOf(params, 'token') }),
    'cloud.startSaveToAssets': (params) =>
      downloads.startSaveToAssets({
        nodeId: textOf(params, 'id'),
        folderId: folderOf(params, 'folderId'),
        name: strOf(params, 'name'),
      }),
    'cloud.preview': (params) => previews.preview(textOf(params, 'id')),
    'cloud.task': (params) => cloudTaskOf(tasks.view(textOf(params, 'taskId'))),
    'cloud.checkUpload': async (params) => {
      const taskId = textOf(params, 'taskId');
      // The view below must wait for this: read earlier, it would show the task as it was before
      // the check. If the control rejects, the request rejects too and no view is read.
      await tasks.control(taskId, 'check-result');
      return cloudTaskOf(tasks.view(taskId));
    },
  };
}
