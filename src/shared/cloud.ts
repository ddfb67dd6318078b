import type { Request, Undescribed } from './requests';

export interface CloudRequests {
  'cloud.status': Request<Undescribed, Undescribed>;
  'cloud.list': Request<Undescribed, Undescribed>;
  'cloud.createFolder': Request<Undescribed, Undescribed>;
  'cloud.rename': Request<Undescribed, Undescribed>;
  'cloud.remove': Request<Undescribed, Undescribed>;
  'cloud.pickSource': Request<Undescribed, Undescribed>;
  'cloud.startUpload': Request<Undescribed, Undescribed>;
  'cloud.pickTarget': Request<Undescribed, Undescribed>;
  'cloud.startRetrieve': Request<Undescribed, Undescribed>;
  'cloud.task': Request<Undescribed, Undescribed>;
  'cloud.checkUpload': Request<Undescribed, Undescribed>;
  'cloud.startUploadFromAsset': Request<Undescribed, Undescribed>;
  'cloud.startSaveToAssets': Request<Undescribed, Undescribed>;
  'cloud.preview': Request<Undescribed, Undescribed>;
}
