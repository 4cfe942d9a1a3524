/** What a tool row says: the service that does the work, and a phrase for each state of the call. */
export interface ToolPhrases {
  /**
   * Shown as the source of the work, and chosen entry by entry, so it can't be derived from the
   * tool's name. `scripts_run` belongs to 'Apps', `scripts_get` to 'Activity' and `scripts_list`
   * to 'Scripts'. Several tools may share one service. For a tool without an entry, `toolRow` puts
   * 'Chat' here instead.
   */
  service: string;
  /**
   * The three phrase fields bear the same names as the states of a stored call, because `toolRow`
   * picks the phrase with `phrases[state]`. Renaming one breaks that lookup. This phrase also
   * serves a call that waits for the user, since waiting is derived from 'running' and has no
   * phrase of its own: a waiting `submit` still reads 'Submitting the form'. `callPhrase` returns
   * this one too.
   */
  running: string;
  /**
   * Speaks of the finished call, which may be less than the finished work. `scripts_run` ends with
   * 'Started the app script', `scripts_cancel` with 'Requested script cancellation' and
   * `send_file_to_phone` with 'Checked the file delivery request'. A new phrase must not promise
   * an effect that the call itself doesn't establish.
   */
  done: string;
  /**
   * Fixed text that gives no cause. The cause, if one was stored, reaches the user through the
   * `output` in the row's details: a failed `records_get` reads 'Could not read a record' and
   * carries 'Not found' beside it.
   */
  failed: string;
}

/**
 * The keys must match the stored tool names exactly, capitals included, as in
 * `calendar_listEvents`; any other spelling makes the row fall back to the bare name. `PHRASES`
 * spreads these 15 entries in after its first four, so they take the positions 4 to 18. An entry
 * added or removed here moves all the chat's tools behind it and changes their total, which the
 * test of the tool names checks.
 */
export const PERSONAL_TOOL_PHRASES: Readonly<Record<string, ToolPhrases>> = {
  health_status: row(
    'Apple Health',
    'Checking shared Health types',
    'Read shared Health types',
    'Could not check shared Health types',
  ),
  health_daily: row(
    'Apple Health',
    'Reading daily Health values',
    'Read daily Health values',
    'Could not read daily Health values',
  ),
  calendar_listCalendars: row('Apple Calendar', 'Listing calendars', 'Listed calendars', 'Could not list calendars'),
  calendar_listEvents: row(
    'Apple Calendar',
    'Reading calendar events',
    'Read calendar events',
    'Could not read calendar events',
  ),
  gmail_listMessages: row('Gmail', 'Searching mail', 'Read a mail page', 'Could not search mail'),
  gmail_getMessage: row(
    'Gmail',
    'Reading message metadata',
    'Read message metadata',
    'Could not read message metadata',
  ),
  drive_listFiles: row('Google Drive', 'Searching file metadata', 'Read a file page', 'Could not search files'),
  docs_getDocument: row('Google Docs', 'Reading document text', 'Read document text', 'Could not read document text'),
  resources_list: row(
    'Access',
    'Listing allowed resources',
    'Listed allowed resources',
    'Could not list allowed resources',
  ),
  notifications_show: row(
    'Notifications',
    'Submitting a desktop alert',
    'Submitted the desktop alert',
    'Could not submit the desktop alert',
  ),
  clipboard_readText: row('Clipboard', 'Reading copied text', 'Read copied text', 'Could not read copied text'),
  clipboard_writeText: row('Clipboard', 'Copying text', 'Copied text', 'Could not copy text'),
  clock_now: row('Clock', 'Reading the desktop time', 'Read the desktop time', 'Could not read the desktop time'),
  web_fetch: row('Public web', 'Reading public data', 'Read public data', 'Could not read public data'),
  web_feed: row('Public web', 'Reading a news feed', 'Read the news feed', 'Could not read the news feed'),
};

/** The tools of the chat, in the order in which its profile offers them. */
export const PHRASES: Readonly<Record<string, ToolPhrases>> = {
  cite_sources: row(
    'Sources',
    'Recording answer sources',
    'Recorded answer sources',
    'Could not record answer sources',
  ),
  send_file_to_phone: row(
    'Phone',
    'Preparing a file for the phone',
    'Checked the file delivery request',
    'Could not prepare the file for the phone',
  ),
  update_plan: row('Plan', 'Updating the plan', 'Updated the plan', 'Could not update the plan'),
  web_search: row('Web search', 'Searching the web', 'Searched the web', 'Could not search the web'),
  ...PERSONAL_TOOL_PHRASES,
  schedules_get: row('Schedules', 'Reading a schedule', 'Read the schedule', 'Could not read the schedule'),
  scripts_catalog: row('Apps', 'Listing app scripts', 'Listed app scripts', 'Could not list app scripts'),
  scripts_run: row('Apps', 'Starting an app script', 'Started the app script', 'Could not start the app script'),
  scripts_get: row('Activity', 'Reading a script run', 'Read the script run', 'Could not read the script run'),
  scripts_cancel: row(
    'Apps',
    'Cancelling an app script',
    'Requested script cancellation',
    'Could not cancel the app script',
  ),
  schedules_create: row(
    'Schedules',
    'Creating a script schedule',
    'Created a paused script schedule',
    'Could not create the script schedule',
  ),
  schedules_setEnabled: row(
    'Schedules',
    'Changing a schedule',
    'Changed the schedule',
    'Could not change the schedule',
  ),
  scripts_list: row('Scripts', 'Reading script runs', 'Read script runs', 'Could not read script runs'),
  schedules_update: row('Schedules', 'Updating a schedule', 'Updated the schedule', 'Could not update the schedule'),
  schedules_remove: row('Schedules', 'Removing a schedule', 'Removed the schedule', 'Could not remove the schedule'),
  browser_inspect: row('Browser', 'Inspecting a website', 'Inspected a website', 'Could not inspect the website'),
  browser_extract: row('Browser', 'Testing a website recipe', 'Read website data', 'Could not read website data'),
  browser_workflow: row(
    'Browser',
    'Running a website workflow',
    'Ran the website workflow',
    'Could not run the website workflow',
  ),
  browser_openSession: row(
    'Browser',
    'Opening a debugging session',
    'Opened a debugging session',
    'Could not open a debugging session',
  ),
  browser_cdp: row(
    'Browser',
    'Running a DevTools command',
    'Ran a DevTools command',
    'Could not run a DevTools command',
  ),
  browser_events: row('Browser', 'Reading DevTools events', 'Read DevTools events', 'Could not read DevTools events'),
  browser_closeSession: row(
    'Browser',
    'Closing a debugging session',
    'Closed a debugging session',
    'Could not close a debugging session',
  ),
  apps_describe: row('Apps', 'Reading the app SDK', 'Read the app SDK', 'Could not read the app SDK'),
  apps_preview: row('Apps', 'Preparing an app review', 'Prepared an app review', 'Could not review the app source'),
  apps_open_preview: row('Apps', 'Opening an app preview', 'Opened an app preview', 'Could not open the app preview'),
  apps_load: row('Apps', 'Loading an app', 'Loaded an app', 'Could not load the app'),
  apps_update: row('Apps', 'Updating an app', 'Updated an app', 'Could not update the app'),
  fs_stat: row('Filesystem', 'Checking a virtual file', 'Checked a virtual file', 'Could not check the file'),
  fs_search: row('Filesystem', 'Searching virtual text', 'Searched virtual text', 'Could not search virtual text'),
  fs_list: row('Filesystem', 'Listing a directory', 'Listed a directory', 'Could not list the directory'),
  fs_read: row('Filesystem', 'Reading a virtual file', 'Read a virtual file', 'Could not read the file'),
  fs_write: row('Filesystem', 'Writing a virtual file', 'Wrote a virtual file', 'Could not write the file'),
  fs_mkdir: row('Filesystem', 'Creating a directory', 'Created a directory', 'Could not create the directory'),
  fs_rename: row('Filesystem', 'Moving a virtual file', 'Moved a virtual file', 'Could not move the file'),
  fs_remove: row('Filesystem', 'Removing a virtual file', 'Removed a virtual file', 'Could not remove the file'),
  profile_get: row('Profile', 'Reading your profile', 'Read your profile', 'Could not read your profile'),
  profile_update: row('Profile', 'Saving to your profile', 'Saved to your profile', 'Did not save to your profile'),
  schedules_list: row('Schedules', 'Reading schedules', 'Read schedules', 'Could not read schedules'),
  activity_recent: row('Activity', 'Reading recent runs', 'Read recent runs', 'Could not read recent runs'),
  profile_ensure: row('Profile', 'Preparing your profile', 'Prepared your profile', 'Could not prepare your profile'),
  records_apps: row('Database', 'Reading your app tables', 'Read your app tables', 'Could not read your app tables'),
  records_get: row('Database', 'Reading a record', 'Read a record', 'Could not read a record'),
  records_list: row('Database', 'Listing records', 'Listed records', 'Could not list records'),
  records_find: row('Database', 'Searching records', 'Searched records', 'Could not search records'),
  records_put: row('Database', 'Saving a record', 'Saved a record', 'Did not save a record'),
  records_delete: row('Database', 'Deleting a record', 'Deleted a record', 'Did not delete a record'),
  list_files: row('Files', 'Listing your files', 'Listed your files', 'Could not list your files'),
  read_settings: row('Settings', 'Reading your settings', 'Read your settings', 'Could not read your settings'),
  change_setting: row('Settings', 'Changing a setting', 'Changed a setting', 'Did not change the setting'),
  attach_record: row('Desktop', 'Showing a record', 'Showed a record', 'Could not show the record'),
  read_screen: row('Desktop', 'Reading the desktop', 'Read the desktop', 'Could not read the desktop'),
  read_resource: row('Desktop', 'Reading a resource', 'Read a resource', 'Could not read the resource'),
  set_workspace_open: row(
    'Desktop',
    'Changing the workspace',
    'Changed the workspace',
    'Could not change the workspace',
  ),
  switch_tab: row('Desktop', 'Switching to a tab', 'Switched to a tab', 'Could not switch to the tab'),
  close_tab: row('Desktop', 'Closing a tab', 'Closed a tab', 'Could not close the tab'),
  go_to_app: row('Desktop', 'Going to an app', 'Went to an app', 'Could not go to the app'),
  open_item: row('Desktop', 'Opening an item', 'Opened an item', 'Could not open the item'),
  set_app_nav: row(
    'Desktop',
    'Changing the app navigation',
    'Changed the app navigation',
    'Could not change the app navigation',
  ),
  set_sidebar: row('Desktop', 'Changing the sidebar', 'Changed the sidebar', 'Could not change the sidebar'),
  open_page: row('Browser', 'Opening a page', 'Opened a page', 'Could not open the page'),
  open_url: row('Browser', 'Going to a page', 'Went to a page', 'Could not go to the page'),
  snapshot: row('Browser', 'Reading the page', 'Read the page', 'Could not read the page'),
  scan_form: row('Browser', 'Reading a form', 'Read a form', 'Could not read the form'),
  get_options: row('Browser', 'Reading options', 'Read options', 'Could not read options'),
  detect_form_frame: row('Browser', 'Finding a form', 'Found a form', 'Could not find the form'),
  screenshot: row('Browser', 'Taking a screenshot', 'Took a screenshot', 'Could not take a screenshot'),
  click: row('Browser', 'Clicking', 'Clicked', 'Could not click'),
  press_key: row('Browser', 'Pressing a key', 'Pressed a key', 'Could not press the key'),
  scroll_to: row('Browser', 'Scrolling', 'Scrolled', 'Could not scroll'),
  fill_field: row('Browser', 'Filling a field', 'Filled a field', 'Could not fill the field'),
  choose: row('Browser', 'Choosing an option', 'Chose an option', 'Could not choose the option'),
  upload_files: row('Browser', 'Uploading files', 'Uploaded files', 'Could not upload files'),
  submit: row('Browser', 'Submitting the form', 'Submitted the form', 'Did not submit the form'),
  ask_user: row('Question', 'Asking you a question', 'You answered', 'The question closed'),
};

/**
 * Taken once, when the module loads. String keys like these keep the order in which they were
 * written, so the order of the entries above is the order of this list: 4 entries, then the 15
 * spread in, then 69 more make 88. A key written again after the spread would replace the phrases
 * but keep its earlier place and add no name.
 */
export const CHAT_TOOL_NAMES: readonly string[] = Object.keys(PHRASES);

/** What a call of the tool or of its entry does. Nothing for one that the chat has no words for. */
export function callPhrase(name: string): string | undefined {
  // The table writes its names with an underscore where an entry may be written with a dot:
  // 'records.get' becomes 'records_get' and yields 'Reading a record'. With a string as its
  // pattern, `replace` changes only the first dot, so 'a.b.c' becomes 'a_b.c' and finds nothing. A
  // name without a dot passes unchanged.
  const tool = name.replace('.', '_');
  // The own-key check keeps out what every object inherits. Without it, a name such as
  // 'constructor' would find a function instead of phrases. An unknown name gives undefined here,
  // so the caller must have its own fallback, whereas `toolRow` falls back to the name itself.
  return Object.hasOwn(PHRASES, tool) ? PHRASES[tool]?.running : undefined;
}

/**
 * Must stay a function declaration: those are hoisted, so the tables above can call it while the
 * module is still loading. A `const` arrow function in this place would throw at the first entry.
 * All four parameters are strings, so the compiler doesn't notice two phrases in the wrong order;
 * the order is service, running, done, failed.
 */
function row(service: string, running: string, done: string, failed: string): ToolPhrases {
  // The parameter names become the field names, so renaming a parameter alone no longer fits
  // `ToolPhrases`. Each call makes a new object, and no two tools share one.
  return { service, running, done, failed };
}
