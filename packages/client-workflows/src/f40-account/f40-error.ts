import { WorkflowError } from '../frame/workflow-error';

/** An account request that the server refused, or that needs a session where there is none. */
export class F40Error extends WorkflowError {
  override readonly name = 'F40Error';
}
