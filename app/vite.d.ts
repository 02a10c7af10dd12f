/**
 * Gives types to imports that TypeScript cannot resolve by itself.
 */
declare module 'pdfjs-dist/legacy/build/pdf.mjs' {
  export * from 'pdfjs-dist'
}
declare module 'drawn:*' {
  const svg: string
  export default svg
}
