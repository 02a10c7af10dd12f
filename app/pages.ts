import type { Component } from 'vue'
import type { barButtons } from './barButtons'
import type { Route } from './frame/pages'

/** What a page wants of its window; `look` is that of its bar, where it isn't the usual one of its address. */
interface Window extends Partial<Omit<Route, 'button'>> {
  look?: 'gold' | 'white' | 'themed'
  button?: keyof typeof barButtons
}
/** The title in its bar, and its code, which loads when it is opened. */
type Page = [title: string, code: () => Promise<{ default: Component }>, window?: Window]
type Pages = Record<string, Page>
/** What a feature gives: a page for each address that it names. */
export type PagesOf<Queries> = Record<keyof Queries, Page>

/** The portal hands each tool its name. */
export interface Tool {
  name?: string
}

const features = import.meta.glob<{ default: Pages }>('./features/**/routes.ts', { eager: true })

export const pages: Pages = Object.assign({}, ...Object.values(features).map(feature => feature.default))
