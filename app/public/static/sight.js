// The first tab as it was last seen stands here until the app does: a slow phone reads its code for a second.
{
  const read = key => JSON.parse(localStorage.getItem(`office.${key}`))
  const sight = read('sight')
  const isFirst = /^\/(pages\/(index\/index|login\/login))?$/.test(location.pathname)
  const fits =
    sight &&
    new Date(sight.made).toDateString() === new Date().toDateString() &&
    document.head.innerHTML.includes(`"${sight.build}"`)
  if (isFirst && fits && read('token') && read('OrganizingId')) {
    const app = document.getElementById('app')
    app.insertAdjacentHTML('beforeend', sight.html)
    const shown = app.lastChild
    let tap
    app.addEventListener('click', event => {
      if (shown.isConnected) tap = event
    })
    // Whoever was quicker than the app is heard by what stands in the same place then.
    new MutationObserver((_, observer) => {
      observer.disconnect()
      if (tap) setTimeout(() => document.elementFromPoint(tap.clientX, tap.clientY)?.click())
    }).observe(app, { childList: true })
  }
}
