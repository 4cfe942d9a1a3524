/** The public results page that the program searches the web with; `{query}` is what is searched for. */
export const WEB_SEARCH_URL = 'https://www.bing.com/search?q={query}';
