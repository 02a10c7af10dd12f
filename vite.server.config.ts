/*
 * Bundles two Node entry points, main and readThreadMain, into an output folder emptied on each
 * build.
 */
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'

/**
 * `~` follows this config's own directory, not the working directory. Chunk names carry no hash,
 * so changed content keeps its name.
 */
export default defineConfig({
  resolve: { alias: { '~': fileURLToPath(new URL('.', import.meta.url)) } },
  publicDir: false,
  // Its module can't be loaded by name outside a bundle.
  ssr: { noExternal: ['chinese-days'] },
  build: {
    ssr: true,
    outDir: 'dist.next/server',
    emptyOutDir: true,
    target: 'node20',
    minify: false,
    rollupOptions: {
      input: { main: 'server/main.ts', readThreadMain: 'server/readThreadMain.ts' },
      output: { chunkFileNames: '[name].js' },
    },
  },
})
