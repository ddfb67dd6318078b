export { AuthPage, type AuthPageProps, LoginPage } from './auth-page';
export {
  PasswordRecoveryPage,
  type PasswordRecoveryPageProps,
  type RecoveryResult,
} from './password-recovery-page';
