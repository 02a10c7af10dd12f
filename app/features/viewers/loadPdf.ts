import { fetchCode } from '~/app/frame/appVersion'

export const loadPdf = async () => {
  const [pdf, { default: worker }] = await fetchCode(() =>
    Promise.all([import('pdfjs-dist/legacy/build/pdf.mjs'), import('pdfjs-dist/legacy/build/pdf.worker.min.mjs?url')]),
  )
  pdf.GlobalWorkerOptions.workerSrc = worker
  return pdf
}

/** All that shows a saved document, while there is a network: the app's worker keeps it. */
export const keepViewer = async () => {
  const [pdf] = await Promise.all([loadPdf(), fetchCode(() => import('./DocumentPage.vue'))])
  await fetch(pdf.GlobalWorkerOptions.workerSrc)
}
