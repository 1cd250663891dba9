// Runs before the page is painted for the first time, when the preferences are still out of reach.
try {
  const theme = localStorage.getItem("qivtheme");
  if (theme) document.documentElement.dataset.bsTheme = theme;
} catch {
  // Where the browser allows no store, the page starts dark.
}
