import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** For a development server over the page. What ships is built by `scripts/build.mjs`. */
export default defineConfig({
  plugins: [react()],
  define: { 'process.env.CVL_FACTORY_PIN': JSON.stringify(process.env.CVL_FACTORY_PIN ?? '') },
});
