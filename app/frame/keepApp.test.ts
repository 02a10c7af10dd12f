import { expect, test, vi } from 'vitest'

test('where the browser lets no worker in, as without a trusted certificate, whoever waits for the kept app goes on', async () => {
  vi.stubEnv('PROD', true)
  const register = vi.fn(() =>
    Promise.reject(new Error('Failed to register a ServiceWorker: An SSL certificate error occurred')),
  )
  vi.stubGlobal('navigator', { serviceWorker: { register, ready: new Promise(() => {}) } })
  const { keepApp } = await import('./keepApp')
  await keepApp()
  expect(register).toHaveBeenCalledOnce()
})
