// How the main page's state starts. null means "not known yet", an empty text "none"; a field that isn't here comes when
// it is first set. What belongs to a record lives in its row of `jobs`. A flag ending in "Pop" is an open pop-up.
import { stateFromConfig } from './backend/config.js';
import { HOST_OS, IS_NATIVE } from './util.js';

const windowWidth = typeof window === 'undefined' ? 1280 : window.innerWidth;

export const INITIAL_STATE = {
  // Settings, as they are when nothing is stored
  ...stateFromConfig({}),
  destMode: 'near', // only until the settings are read: without the key they mean "app"

  // Icon picker and prompts
  lucide: null,
  lucideNames: [],
  iconPickerOpen: false,
  iconQuery: '',
  iconShown: 240,
  aiPromptErrors: {},

  // Home screen
  linkText: '',
  sent: false,
  soundsFetched: {}, // by the key of the link's record: {pct, note}

  // Pop-ups and layout
  anchorPop: null,
  navDropdownOpen: false,
  frameWidth: IS_NATIVE ? windowWidth : Math.min(1280, Math.max(420, windowWidth - 48)),
  frameHeight: null,
  fullscreen: false,

  // Navigation
  screen: 'home',
  settingsPage: 'general',
  jobBackTo: 'home',
  settingsBackTo: null,
  followTail: true,
  settingsQuery: '',
  activeJobId: null,
  openings: 0,  // of records by the user: each begins at its first line
  followedJobId: null, // the last one that opened by itself, as long as its run goes on

  // General settings
  autostart: false,
  youtubeIn: false,
  explorerMenu: false,
  // Every capability on, so that the pages draw their full form until the back end answers.
  platform: {
    os: HOST_OS, calls: true, contextMenu: HOST_OS === 'windows', dictation: true, gpuChoice: true,
    updates: true, statistics: true,
  },
  watchOn: false,
  watchFolder: '',
  watchProblem: '', // why nothing comes from there
  badFolder: '', // the folder field whose last text was refused
  webhookTesting: false,
  webhookTestResult: '',
  clusterThreshold: 70,
  voiceThreshold: 90,
  numSpeakers: 0,
  updateStage: 'idle',
  appVersion: '',
  updateNotes: '',

  // Recording, audio and devices
  recInfo: null,
  sysLevel: 0,
  recCameras: null,
  videoSize: null,
  videoDragPos: null,
  dragOver: false,
  modelDownloading: null,
  modelDownloadProgress: 0,
  componentsStatus: null,
  componentError: '',
  toolDownload: null,
  lineGone: false,  // nothing more comes of what is being downloaded
  backendModels: [],
  permissions: [],
  permissionsAsked: {},
  permissionsFor: null,
  appIcons: {}, // an empty icon means "searched, not found"

  // Dictation and hot keys
  dictationOn: false,
  dictationHotkey: 'ctrl+shift+space',
  dictationCapture: null,
  dictationFailures: {},
  hotkeyRemarks: {},
  dictationModelReady: true,
  hotkeyBindings: { capture: 'shift+PrintScreen' },
  hotkeyDefaults: { dictate: 'ctrl+shift+space', capture: 'shift+PrintScreen' },

  // Calls
  callsOn: false,
  callsTrigger: 'ask',
  callsVideoRules: true,
  callsVideo: false,
  onbCallRule: '',
  callsKnownApps: [],
  callsRecording: false,
  callsPaused: false,
  callsApp: '',
  callsElapsed: 0,
  callsDetected: false,
  callsMicProcesses: [],
  callsPickerOpen: false,
  callsPickerTab: 'mic',

  // History and people
  historyMenuFor: null,
  openBatches: {},
  historySearch: '',
  voiceAtWork: '',  // whose new name is on its way into all records
  historyFound: null,  // the archive's last answer: {query, kind, matches, next}
  historyKind: 'all',
  historyKinds: [],  // that the archive has
  historyOpenId: null,
  historyTotal: 0,
  historyNext: undefined,  // where the list goes on; null at its end
  jobs: [],
  speakerDrag: null,
  flashLineIdx: null,
  speakerEditName: null,
  speakerEditValue: '',
  jobSidebarOpen: false,
  savedSpeakers: [],
  speakerSort: 'count',
  speakerSortDesc: true,

  // Storage page: null is "never measured", which differs from an empty measurement
  storage: null,
  storageAt: 0,
  storageKnown: [],
  storageOff: [],
  storageScanning: false,
  storageBusy: '',

  // Overlays
  patchnotesOpen: false,
  patchnotesTab: 'news',
  planVotes: {},
  planVoted: {},
  confirm: null, waitingConfirms: [],
  bugOpen: false,
  bugText: '',
  bugScreenCount: 0,
  bugScreenPaths: [],
  bugScreenSrcs: [],
  bugLogsOn: true,
  toasts: [],

  // AI
  ai: null,
  aiRunning: false,
  aiKind: '',
  aiKey: '',
  aiPhase: '',
  aiPct: 0,
  aiNote: '',
  aiError: '',
  aiPiece: null,
  aiSteps: [],
  aiPlan: '',
  aiStartedAt: 0,
  aiRequest: '',
  aiThoughtOpen: true,
  aiLastRun: null,
  aiLastRunOpen: false,
  aiModels: [],
  aiModelsFor: '',
  aiModelsError: '',  // why there are none
  aiModelsLoading: false,
  aiModelFilter: '',
  ollamaCatalog: null,
  ollamaPull: null,
  ollamaBusy: '',
  aiKeyDraft: '',
  aiKeyShown: false,
  aiBaseDraft: null,
  aiOllamaDraft: null,
  aiSvcDraft: null,
  aiSvcPop: false,
  aiTesting: false,
  aiTestResult: '',
  aiTestFailed: false,
  aiPromptDraft: null,
  aiPromptPick: '',
  aiOwnSummary: '',
  aiCloudProvider: '',
  aiLocalProvider: '',

  // First-run wizard, AI-setup wizard and benchmark
  onboarding: null,
  onboardingOpen: false,
  onbStep: 'features',
  onbFeatures: { dict: false, calls: false, ai: true },
  onbMicLevel: 0, // the microphones are those of the settings, too
  onbMicHeard: false,
  onbMicError: '',
  onbMicDevices: null,
  onbMicPicked: '',
  micMonitorSince: 0,
  micLastHeard: 0,
  onbPermsSkipped: false,
  onbModel: '',
  onbHw: null,
  onbDlParts: {},
  onbDlStarted: false,
  onbAsrPop: false,
  onbCallAppsPop: false,
  onbMicPop: false,
  onbLocalPop: false,
  onbCloudModelPop: false,
  aiSetupOpen: false,
  aiSetupStep: 'where',
  aiWhere: '',
  bench: null,
  benchRows: [],
  benchRunning: false,
  benchNow: '',
  benchIndex: 0,
  benchTotal: 0,
  benchError: '',
};
