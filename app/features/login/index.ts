import type { Route } from '~/app/frame/pages'

/** It comes before all other pages, and without them. */
export const login = {
  path: '/pages/login/login',
  title: '登录',
  background: '#C49D62',
  light: true,
  isQuit: true,
  bar: 'own',
} as const satisfies Route
