export function prefersReducedMotion(): boolean {
  // Test environments without a media engine don't know the function.
  return window.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false;
}
