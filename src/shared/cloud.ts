import type { Request } from './requests';

export interface CloudRequests {
  'cloud.status': Request<unknown, unknown>;
  'cloud.list': Request<unknown, unknown>;
  'cloud.createFolder': Request<unknown, unknown>;
  'cloud.rename': Request<unknown, unknown>;
  'cloud.remove': Request<unknown, unknown>;
  'cloud.pickSource': Request<unknown, unknown>;
  'cloud.startUpload': Request<unknown, unknown>;
  'cloud.pickTarget': Request<unknown, unknown>;
  'cloud.startRetrieve': Request<unknown, unknown>;
  'cloud.task': Request<unknown, unknown>;
  'cloud.checkUpload': Request<unknown, unknown>;
  'cloud.startUploadFromAsset': Request<unknown, unknown>;
  'cloud.startSaveToAssets': Request<unknown, unknown>;
  'cloud.preview': Request<unknown, unknown>;
}
