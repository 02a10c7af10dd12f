import type { Component } from 'vue'

/** Binds routes to their pages; the code of a page loads when it is opened. */
type Pages = Record<string, () => Promise<{ default: Component }>>
/** What a feature gives: a page for each address that it names. */
export type PagesOf<Queries> = Record<keyof Queries, Pages[string]>

/** The portal hands each tool its name. */
export interface Tool {
  name?: string
}

const features = import.meta.glob<{ default: Pages }>('./features/**/routes.ts', { eager: true })

export const pages: Pages = Object.assign({}, ...Object.values(features).map(feature => feature.default))
