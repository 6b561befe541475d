#include "editor/projects/movie_capture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "editor/projects/game_commands.h"
#include "editor/viewport/view_state.h"
#include "engine/game/run_shares.h"
#include "engine/image/jp2.h"
#include "engine/image/picture_shapes.h"
#include "engine/image/png.h"
#include "engine/io/memory_stream.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/sound/game_sound.h"
#include "engine/session/game_run.h"
#include "engine/sound/mixer.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/file_streams.h"
#include "platform/files/files.h"
#include "platform/files/free_folders.h"
#include "platform/files/path_names.h"

namespace {

constexpr std::string_view movieMark = "MOVIE";
constexpr int movieQuality = 25;
constexpr float movieFrameStep = 2; // in 60ths of a second

void WriteHead(FileWriter& file, int frameCount) {
    MemoryWriteStream count;
    WriteInt32(count, frameCount);
    file.Seek(0);
    file.Write(movieMark.data(), movieMark.size());
    file.Write(count.bytes.data(), count.bytes.size());
}

// A tab's share.
struct MovieCapture {
    MovieOptions options;
    std::unique_ptr<FileWriter> file; // null: single pictures
    int captureFrameCounter = 0;      // frames that were seen, and 1; 0: nothing is captured
    int writtenFrames = 0;
    bool hasNewFolder = false; // of which the user doesn't know
    float rest = 0;            // of the animation, after the last frame
};

// Sounds and music go by the film's time, and nobody hears them: so the pictures fit what they
// follow.
std::shared_ptr<Mixer>& SoundOfFilm(EditorProgram& program) {
    return SessionShare<SessionMixer>(CurrentSession(program)).mixer;
}

void PlayOn(Mixer& mixer, float steps) {
    auto& output = static_cast<AudioMemory&>(*mixer.output);
    output.Advance(static_cast<int>(std::lround(steps * audioSampleRate / 60)));
    output.samples.clear();
}

// Pictures that lie there aren't replaced: the new ones get a folder of their own then.
std::string FreePlaceOfPictures(const std::string& path) {
    const std::string folder = FolderOfPath(path), name = FileNameOfPath(path);
    std::vector<std::string> others;
    for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        std::string_view rest = entry.name;
        if (!rest.starts_with(name)) {
            continue;
        }
        rest.remove_prefix(name.size());
        if (TakeInt(rest) && rest == ".png") {
            others.push_back(entry.name);
        }
    }
    const std::string free = FolderWithoutFiles(folder, others, name);
    return free.empty() ? "" : JoinPath(free, name);
}

MovieCapture& CaptureOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<MovieCapture>();
}

// What the animation still has to show, in 60ths of a second; below 0: what it has gone beyond its
// end. One that loops closes its round.
float RestOfAnimation(EditorProgram& program) {
    const GameRun& game = *CurrentSession(program).game;
    const KeyframeTrack& track = CurrentScene(program).keyframeTrack;
    const int lastKey = AnimationKeyCount(track);
    if (lastKey == 0 || track.animationSpeed <= 0) {
        return std::numeric_limits<float>::infinity();
    }
    const auto lap = static_cast<float>(lastKey + 1);
    const float end = game.options.singlePlay ? lap - 1 : lap;
    constexpr float framesAtSpeed1 = 1000; // from key to key
    return (end - static_cast<float>(track.loopCount) * lap - game.frameDT) * framesAtSpeed1 /
           static_cast<float>(track.animationSpeed);
}

bool WriteFrame(EditorProgram& program, MovieCapture& capture) {
    const int width = program.settings.captureWidth, height = program.settings.captureHeight;
    const int scale =
        capture.options.isSuperSampled && IsPictureSize(2 * width, 2 * height) ? 2 : 1;
    ImageBuffer picture = GrabViewPixels(program, scale * width, scale * height);
    if (picture.pixels.empty() || !ShrinkPicture(picture, width, height)) {
        return false;
    }
    if (capture.file == nullptr && capture.writtenFrames == 0) { // so no new folder stays empty
        const std::string path = FreePlaceOfPictures(capture.options.path);
        if (path.empty()) {
            return false;
        }
        capture.hasNewFolder = path != capture.options.path;
        capture.options.path = path;
    }
    const std::string number = std::to_string(capture.writtenFrames++);
    return capture.file != nullptr ? SaveJp2(*capture.file, picture, movieQuality)
                                   : SavePngRgb(capture.options.path + number + ".png", picture, 1);
}

// False: the film could not be saved, which the user is told.
bool EndCapture(EditorProgram& program, bool isSound) {
    MovieCapture& capture = CaptureOf(program);
    // A film without any picture leaves an older one as it was.
    if (isSound && capture.file != nullptr && capture.writtenFrames > 0) {
        WriteHead(*capture.file, capture.writtenFrames);
        isSound = capture.file->Commit();
    }
    if (!isSound) {
        ShowMessageText(program, "The film could not be saved: " + capture.options.path);
    } else if (capture.hasNewFolder) {
        ShowMessageText(program, "The pictures are in " + FolderOfPath(capture.options.path));
    }
    capture = {};
    CurrentSession(program).game->fixedFrameStep = 0;
    ViewOf(program).isCapturing = false;
    StopGame(program);
    SoundOfFilm(program) = nullptr;
    RequestFrame(program);
    return isSound;
}

} // namespace

ImageBuffer GrabViewPixels(EditorProgram& program, int width, int height) {
    constexpr int pixelSize = 4;
    ImageBuffer screen, picture;
    if (!ReadBackBuffer(program.device, screen)) {
        return {};
    }
    const EditorLayout& layout = program.layout;
    const int viewWidth = std::min(layout.viewportWidth, screen.width);
    const int viewHeight = std::min(layout.viewportHeight, screen.height) - layout.viewTop;
    if (!IsPictureSize(width, height) || !IsPictureSize(viewWidth, viewHeight)) {
        return {};
    }
    const ShownPart part =
        PartInPicture(static_cast<float>(viewWidth), static_cast<float>(viewHeight), width, height);
    const auto partOf = [](int side, float share) {
        return std::max(static_cast<int>(std::lround(static_cast<float>(side) * share)), 1);
    };
    const int shownWidth = partOf(viewWidth, part.width);
    const int shownHeight = partOf(viewHeight, part.height);
    if (!CreateImage(picture, shownWidth, shownHeight)) {
        return {};
    }
    const size_t left = (viewWidth - shownWidth) / 2;
    const size_t top = layout.viewTop + (viewHeight - shownHeight) / 2;
    for (size_t y = 0; y < static_cast<size_t>(shownHeight); y++) {
        std::memcpy(&picture.pixels[y * shownWidth * pixelSize],
                    &screen.pixels[((y + top) * screen.width + left) * pixelSize],
                    static_cast<size_t>(shownWidth) * pixelSize);
    }
    ImageResizeNearest(picture, width, height);
    FillImageAlpha(picture, 255);
    return picture;
}

void StartMovieCapture(EditorProgram& program, const MovieOptions& options) {
    GameRun& game = *CurrentSession(program).game;
    if (game.gameRunActive) {
        return;
    }
    MovieCapture& capture = CaptureOf(program);
    capture = {options, options.asPng ? nullptr : std::make_unique<FileWriter>(options.path), 1};
    if (capture.file != nullptr) {
        WriteHead(*capture.file, 0);
        if (capture.file->Failed()) {
            EndCapture(program, false);
            return;
        }
    }
    game.fixedFrameStep = movieFrameStep;
    SoundOfFilm(program) = std::make_shared<Mixer>(std::make_unique<AudioMemory>());
    DoPlayGame(program);
    ViewOf(program).isCapturing = game.gameRunActive;
    capture.rest = RestOfAnimation(program);
    if (!game.gameRunActive) {
        SoundOfFilm(program) = nullptr;
        capture = {};
        game.fixedFrameStep = 0;
    }
}

bool IsCapturingMovie(EditorProgram& program) {
    return CaptureOf(program).captureFrameCounter > 0;
}

bool EndMovieCapture(EditorProgram& program) {
    return !IsCapturingMovie(program) || EndCapture(program, true);
}

void CaptureMovieFrame(EditorProgram& program) {
    MovieCapture& capture = CaptureOf(program);
    if (capture.captureFrameCounter <= 0) {
        return;
    }
    GameRun& game = *CurrentSession(program).game;
    const float step = game.frameStepFactor;
    PlayOn(*SoundOfFilm(program), step);
    // The game moves on after the scene is drawn: this is what the picture shows.
    const float shown = std::exchange(capture.rest, RestOfAnimation(program));
    // A script may keep the clock at the last key, for the game that goes on. That shows only in
    // the step after the one that leaves the key. One that rewinds the clock there ends the film.
    constexpr float smallestStep = 0.1f, stepPastEnd = 1, rounding = 0.5f;
    const bool isHeld = shown - capture.rest < step - rounding;
    const bool beginsAnew = shown < rounding && game.frameDT < 1;
    const bool isOver = !game.gameRunActive || (shown < -rounding && (!isHeld || beginsAnew));
    // The first frame was drawn before the game had moved anything; the one in which it ends shows
    // the editor again.
    const bool isFirst = capture.captureFrameCounter++ == 1;
    const bool isSound = isFirst || isOver || WriteFrame(program, capture);
    if (!isSound || isOver || beginsAnew) {
        EndCapture(program, isSound);
    } else if (isHeld || capture.rest > movieFrameStep) {
        game.fixedFrameStep = movieFrameStep;
    } else {
        game.fixedFrameStep = capture.rest > smallestStep ? capture.rest : stepPastEnd;
    }
}
